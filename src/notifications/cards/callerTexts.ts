import { t } from "../../i18n/translate.shared.ts";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";

/** Returns the first letter of each of the first two words, or an empty string. */
function getInitialsFromWords(name: string): string {
  const words = name.split(/\s+/).filter(Boolean);
  return words
    .slice(0, 2)
    .map((word) => String.fromCodePoint(word.codePointAt(0)!).toUpperCase())
    .join("");
}

/** The part of a card that says who is calling. */
export function describeCaller({ caller_name }: IncomingCallState) {
  const name = caller_name.trim();
  return {
    title: name || t("nativeCard.call.unknownCaller"),
    initials: getInitialsFromWords(name) || undefined,
  };
}

import { t } from "../../i18n/translate.shared.ts";
import type { IncomingCallState } from "../../ipc/contracts/callContracts.shared.ts";
import { getInitialsFromWords } from "../../lang/text.shared.ts";

/** The part of a card that says who is calling. */
export function describeCaller({ caller_name }: IncomingCallState) {
  const name = caller_name.trim();
  return {
    title: name || t("nativeCard.call.unknownCaller"),
    initials: getInitialsFromWords(name) || undefined,
  };
}

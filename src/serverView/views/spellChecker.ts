import { app, type Session } from "electron";
import { warnOnFailure } from "./log.ts";

const spellCheckedSessions = new WeakSet<Session>();

/** Sets the spell checker to the OS's preferred languages. macOS does this by itself. */
export function applySystemSpellCheckerLanguages(session: Session): void {
  if (process.platform === "darwin" || spellCheckedSessions.has(session)) return;
  spellCheckedSessions.add(session);
  warnOnFailure("[wcv] could not set spellchecker languages", () => {
    const available = session.availableSpellCheckerLanguages;
    const preferred = pickDictionaries(app.getPreferredSystemLanguages(), available);
    const languages = preferred.length > 0 ? preferred : pickDictionaries([app.getLocale()], available);
    if (languages.length > 0) session.setSpellCheckerLanguages(languages);
  });
}

/**
 * Chromium has no "en" or "pt" dictionary, only regional ones. Such a language uses the region of another
 * preferred language: "en" after "en-GB" must not add the American dictionary.
 */
function pickDictionaries(languages: readonly string[], available: readonly string[]): string[] {
  const findDictionary = (language: string) => {
    const primary = language.split("-")[0]!;
    const candidates = [language, primary, ...languages, "en-US", ...available];
    return candidates.find((name) => name.split("-")[0] === primary && available.includes(name)) ?? [];
  };
  return [...new Set(languages.flatMap(findDictionary))];
}

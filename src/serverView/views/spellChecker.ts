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
 * Returns a dictionary for each language that has one. For English and Portuguese, Chromium has only a few regional
 * dictionaries. A language without its own gets, in this order, that of another preferred region ("en-GB" for "en"
 * if the user prefers both), that of Chromium's own locale ("en-GB" for "en-NZ"), or any other.
 */
function pickDictionaries(languages: readonly string[], available: readonly string[]): string[] {
  const findDictionary = (language: string) => {
    const primary = language.split("-")[0]!;
    const candidates = [language, primary, ...languages, app.getLocale(), "en-US", ...available];
    return candidates.find((name) => name.split("-")[0] === primary && available.includes(name)) ?? [];
  };
  return [...new Set(languages.flatMap(findDictionary))];
}

import type { Session } from "../session/session.ts";

/* Headless Chromium reveals no spell-checking results, so the stand-in goes by a list of misspelled words. */

let misspellings = new Map<string, readonly string[]>([
  ["teh", ["the", "ten", "tea"]],
  ["recieve", ["receive", "relieve"]],
]);
const lookUps: string[] = [];

/** Returns undefined if the word is spelled correctly. */
export async function findSuggestions(
  session: Session,
  word: string,
): Promise<readonly string[] | undefined> {
  const dictionary = await session.listWordsInSpellCheckerDictionary();
  return dictionary.includes(word) ? undefined : misspellings.get(word);
}

export function recordLookUp(text: string): void {
  lookUps.push(text);
}

export const spellingControls = {
  /** Replaces the list: each key is a misspelled word, with its suggestions. */
  setMisspellings(words: Readonly<Record<string, readonly string[]>>): void {
    misspellings = new Map(Object.entries(words));
  },
  /** Returns the texts whose dictionary definition was shown. */
  readLookUps: () => [...lookUps],
};

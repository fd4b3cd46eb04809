import type { Input } from "electron";

/** Matches the letters and vowel signs of every script but Latin. */
const OTHER_SCRIPT = /^[^\p{Script=Latin}\p{Script=Common}\p{Script=Inherited}]/u;

/** Hebrew types "/" and "'" on the keys Q and W, and Greek types ";" on Q. */
const PUNCTUATION_ON_LETTER_KEYS = ["/KeyQ", "'KeyW", ";KeyQ"];

/**
 * Returns the key to compare with a shortcut's, in lower case. Layouts such as Hebrew or Russian can't type Latin
 * letters, so there it is the letter of the physical key, as in the accelerators of the OS.
 */
export function getShortcutKey({ key, code }: Pick<Input, "key" | "code">): string {
  const isLetterKey = OTHER_SCRIPT.test(key) || PUNCTUATION_ON_LETTER_KEYS.includes(key + code);
  const letter = isLetterKey ? /^Key([A-Z])$/.exec(code)?.[1] : undefined;
  return (letter ?? key).toLowerCase();
}

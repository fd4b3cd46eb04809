/** A key's DOM `code`, its Windows virtual key code and the text that it types. */
export interface Key {
  /**
   * Empty when `findKey` does not recognise the key.
   */
  readonly code: string;
  readonly number: number;
  /**
   * Left out for keys that type nothing, such as arrows and modifiers.
   */
  readonly text?: string;
}

/**
 * Indexed by the DOM `key` value. Modifiers stand for their left-hand key. "+" and "=" share one
 * physical key, so only their text differs.
 */
const NAMED: Readonly<Record<string, Key>> = {
  Backspace: { code: "Backspace", number: 8 },
  Tab: { code: "Tab", number: 9 },
  Enter: { code: "Enter", number: 13, text: "\r" },
  Shift: { code: "ShiftLeft", number: 16 },
  Control: { code: "ControlLeft", number: 17 },
  Alt: { code: "AltLeft", number: 18 },
  Escape: { code: "Escape", number: 27 },
  " ": { code: "Space", number: 32, text: " " },
  PageUp: { code: "PageUp", number: 33 },
  PageDown: { code: "PageDown", number: 34 },
  End: { code: "End", number: 35 },
  Home: { code: "Home", number: 36 },
  ArrowLeft: { code: "ArrowLeft", number: 37 },
  ArrowUp: { code: "ArrowUp", number: 38 },
  ArrowRight: { code: "ArrowRight", number: 39 },
  ArrowDown: { code: "ArrowDown", number: 40 },
  Delete: { code: "Delete", number: 46 },
  ContextMenu: { code: "ContextMenu", number: 93 },
  Meta: { code: "MetaLeft", number: 91 },
  "+": { code: "Equal", number: 187, text: "+" },
  "=": { code: "Equal", number: 187, text: "=" },
  ",": { code: "Comma", number: 188, text: "," },
  "-": { code: "Minus", number: 189, text: "-" },
  ".": { code: "Period", number: 190, text: "." },
  "/": { code: "Slash", number: 191, text: "/" },
};

export function findKey(key: string): Key {
  const named = NAMED[key];
  if (named) return named;
  const functionKey = /^F(\d{1,2})$/.exec(key);
  // F1 becomes 111 + 1 = 112 and F12 becomes 123. These keys type no text.
  if (functionKey) return { code: key, number: 111 + Number(functionKey[1]) };
  const upper = key.toUpperCase();
  // "a" and "A" both give `KeyA` and 65, the code of the capital letter, while `text` keeps the
  // case asked for.
  if (/^[A-Z]$/.test(upper)) return { code: `Key${upper}`, number: upper.charCodeAt(0), text: key };
  if (/^[0-9]$/.test(key)) return { code: `Digit${key}`, number: key.charCodeAt(0), text: key };
  // Spreading counts code points, so an emoji made of two UTF-16 units still counts as one
  // character and is typed. A longer unknown name gets no text.
  return { code: "", number: 0, text: [...key].length === 1 ? key : undefined };
}

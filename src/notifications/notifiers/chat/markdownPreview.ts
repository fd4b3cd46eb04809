/*
 * Turns a chat message's Markdown into the plain text of its notification. Every step takes linear time,
 * because any member of the workspace can send a message that is made to be slow.
 */

function isEscaped(text: string, position: number): boolean {
  let start = position;
  while (text[start - 1] === "\\") start -= 1;
  return (position - start) % 2 === 1;
}

function findUnescaped(text: string, character: string, from: number): number {
  let position = text.indexOf(character, from);
  while (position !== -1 && isEscaped(text, position)) position = text.indexOf(character, position + 1);
  return position;
}

/** Returns the position of the parenthesis that closes the one at `open`, or -1. */
function findDestinationEnd(text: string, open: number): number {
  let depth = 0;
  for (let position = open; position < text.length; position += 1) {
    const character = text[position];
    if (character === "\\") position += 1;
    else if (character === "(") depth += 1;
    else if (character === ")") {
      depth -= 1;
      if (depth === 0) return position;
    } else {
      const closing = getQuoteEnd(text, position);
      if (closing === undefined) continue;
      position = text.indexOf(closing, position + 1);
      if (position === -1) return -1;
    }
  }
  return -1;
}

/** Returns the character that ends the quoted part that starts at `position`, if one does. */
function getQuoteEnd(text: string, position: number): string | undefined {
  const character = text[position]!;
  if (character === "<") return ">";
  const isQuote = character === '"' || character === "'";
  return isQuote && /\s/.test(text[position - 1]!) ? character : undefined;
}

/** Replaces links and images by their labels. */
function stripLinks(text: string): string {
  let result = "";
  let copiedTo = 0;
  let labelEnd = -1;
  let open = findUnescaped(text, "[", 0);
  while (open !== -1) {
    // The same bracket ends all labels that start before it.
    if (labelEnd <= open) labelEnd = findUnescaped(text, "]", open + 1);
    if (labelEnd === -1) break;
    const isImage = text[open - 1] === "!";
    const isLink = text[labelEnd + 1] === "(" && (isImage || labelEnd > open + 1);
    if (isLink) {
      const end = findDestinationEnd(text, labelEnd + 1);
      if (end === -1) break;
      const label = text.slice(open + 1, labelEnd).replace(/\\([\\[\]])/g, "$1");
      result += text.slice(copiedTo, isImage ? open - 1 : open) + label;
      copiedTo = end + 1;
    }
    open = findUnescaped(text, "[", isLink ? copiedTo : open + 1);
  }
  return result + text.slice(copiedTo);
}

function stripComments(text: string): string {
  let result = "";
  let copiedTo = 0;
  let start = text.indexOf("<!--");
  while (start !== -1) {
    const end = text.indexOf("-->", start + 4);
    if (end === -1) break;
    result += text.slice(copiedTo, start);
    copiedTo = end + 3;
    start = text.indexOf("<!--", copiedTo);
  }
  return result + text.slice(copiedTo);
}

const AUTOLINK = /<([a-z][a-z\d+.-]{1,31}:[^\s<>]*|[^\s<>@]+@[^\s<>@]+)>/gi;
/** A line up to its last closing bracket. Without one, each `<a` would be searched to the end of the line. */
const LINE_WITH_TAGS = /^.*>/gm;
const TAG = /<\/?[a-z][^>]*>/gi;

const stripTags = (text: string) =>
  stripComments(text)
    .replace(AUTOLINK, "$1")
    .replace(LINE_WITH_TAGS, (line) => line.replace(TAG, ""));

/** The order matters: longer delimiters come before the shorter ones that they contain. */
const EMPHASIS: readonly RegExp[] = [
  /```(?:\w*\n)?([\s\S]*?)```/g,
  /`([^`\n]+)`/g,
  /\*{3}([^*_\n]+)\*{3}/g,
  /_{3}([^*_\n]+)_{3}/g,
  /\*\*([^*\n]+)\*\*/g,
  /(?<!\w)__([^_\n]+)__(?!\w)/g,
  /\*([^*\s]|[^*\s][^*\n]*[^*\s])\*/g,
  /(?<!\w)_([^_\s]|[^_\s][^_\n]*[^_\s])_(?!\w)/g,
  /~~([^~\n]+)~~/g,
];

const LINE_MARKERS: readonly RegExp[] = [
  /^[ \t]*>+[ \t]?/gm,
  /^[ \t]*#{1,6}[ \t]+/gm,
  /^[ \t]*[-*+][ \t]+/gm,
  /^[ \t]*\d+\.[ \t]+/gm,
];

export function stripMarkdownForPreview(markdown: string): string {
  let text = stripTags(stripLinks(markdown));
  for (const pattern of EMPHASIS) text = text.replace(pattern, "$1");
  for (const pattern of LINE_MARKERS) text = text.replace(pattern, "");
  return text.replace(/\s+/g, " ").trim();
}

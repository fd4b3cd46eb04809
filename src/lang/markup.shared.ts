/** Escapes text for XML or HTML, between tags or in a quoted attribute. */
export function escapeMarkup(text: string): string {
  return escapeTextBetweenTags(text).replaceAll('"', "&quot;").replaceAll("'", "&apos;");
}

/** Removes the characters that XML 1.0 forbids, which would make a parser reject the whole document. */
export function escapeTextBetweenTags(text: string): string {
  return text
    .toWellFormed()
    .replace(/[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu, "")
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;");
}

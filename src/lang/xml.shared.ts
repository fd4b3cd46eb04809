/**
 * Escapes text that stands between tags. Removes the characters that XML 1.0 forbids, which would make a parser
 * reject all of it.
 */
export function escapeXmlText(text: string): string {
  return text
    .toWellFormed()
    .replace(/[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu, "")
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;");
}

/** Escapes text for an attribute too. */
export function escapeXml(text: string): string {
  return escapeXmlText(text).replaceAll('"', "&quot;").replaceAll("'", "&apos;");
}

/** Shortens `text` to `max` UTF-16 units, ellipsis included, without splitting a surrogate pair. */
export function truncateByCodePoint(
  text: string,
  max: number,
  ellipsis = "…",
  { trimEnd = false }: { readonly trimEnd?: boolean } = {},
): string {
  if (max <= 0) return "";
  if (text.length <= max) return text;
  if (max <= ellipsis.length) return ellipsis.slice(0, max);
  const kept = text.slice(0, max - ellipsis.length).replace(/[\uD800-\uDBFF]$/, "");
  return (trimEnd ? kept.trimEnd() : kept) + ellipsis;
}

/** Returns the first letter of each of the first two words, or an empty string. */
export function getInitialsFromWords(name: string): string {
  const words = name.split(/\s+/).filter(Boolean);
  return words
    .slice(0, 2)
    .map((word) => String.fromCodePoint(word.codePointAt(0)!).toUpperCase())
    .join("");
}

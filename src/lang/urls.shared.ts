/** Returns a URL that is already parsed as it is. */
export function tryParseUrl(url: string | URL, base?: string): URL | undefined {
  return url instanceof URL ? url : (URL.parse(url, base) ?? undefined);
}

export function isHttpUrl(rawUrl: string): boolean {
  const protocol = tryParseUrl(rawUrl)?.protocol;
  return protocol === "http:" || protocol === "https:";
}

/** True if each required key occurs once, each optional key at most once, and there are no others. */
export function hasExactSearchParamKeys(
  params: URLSearchParams,
  required: readonly string[],
  optional: readonly string[] = [],
): boolean {
  for (const key of new Set(params.keys())) {
    if (!required.includes(key) && !optional.includes(key)) return false;
    if (params.getAll(key).length !== 1) return false;
  }
  return required.every((key) => params.has(key));
}

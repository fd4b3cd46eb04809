const SIGN_AND_YEARS = /^(?:\s|copyright\b|©|\(c\))*(?:\d{4}(?:[-–]\d{4})?,?(?:\s+|$))?/i;

/** Parses a date such as "2026-11-13". Returns undefined for any other format or a nonexistent date. */
function parseReleaseDate(date: string): Date | undefined {
  const day = new Date(`${date}T00:00Z`);
  return !Number.isNaN(day.getTime()) && day.toISOString().slice(0, 10) === date ? day : undefined;
}

export function formatReleaseDate(date: string, language: string): string | undefined {
  const day = parseReleaseDate(date);
  const options = { year: "numeric", month: "short", day: "numeric", timeZone: "UTC" } as const;
  try {
    return day?.toLocaleDateString(language, options);
  } catch {
    // `language` is not a well-formed language tag.
    return day?.toLocaleDateString(undefined, options);
  }
}

/** Returns the notice's owner with the year of this release, or undefined if the notice names no owner. */
export function formatOwnershipLine(notice: string, releaseDate: string): string | undefined {
  const owner = notice.replace(SIGN_AND_YEARS, "").trim();
  if (!owner) return undefined;
  const year = parseReleaseDate(releaseDate)?.getUTCFullYear();
  return year === undefined ? `© ${owner}` : `© ${year} ${owner}`;
}

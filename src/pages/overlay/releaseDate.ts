/** Formats a date such as "2026-11-13". Returns undefined for any other format or a nonexistent date. */
export function formatReleaseDate(date: string, language: string): string | undefined {
  const day = new Date(`${date}T00:00Z`);
  if (Number.isNaN(day.getTime()) || day.toISOString().slice(0, 10) !== date) return undefined;
  const options = { year: "numeric", month: "short", day: "numeric", timeZone: "UTC" } as const;
  try {
    return day.toLocaleDateString(language, options);
  } catch {
    // `language` is not a well-formed language tag.
    return day.toLocaleDateString(undefined, options);
  }
}

/** Formats a date such as "2026-11-13". Returns undefined for any other format or a nonexistent date. */
export function formatReleaseDate(date: string, language: string): string | undefined {
  const day = new Date(`${date}T00:00Z`);
  if (Number.isNaN(day.getTime()) || day.toISOString().slice(0, 10) !== date) return undefined;
  return new Intl.DateTimeFormat(language, { dateStyle: "medium", timeZone: "UTC" }).format(day);
}

interface ClockDurationOptions {
  readonly padMinutes?: boolean;
  /** If false, minutes keep counting past 59. */
  readonly rollHours?: boolean;
}

const pad = (value: number) => String(value).padStart(2, "0");

/** Formats seconds as "1:05" or "1:02:05". Negative and non-finite values count as 0. */
export function formatClockDuration(
  seconds: number,
  { padMinutes = false, rollHours = true }: ClockDurationOptions = {},
): string {
  const total = Number.isFinite(seconds) ? Math.floor(Math.max(0, seconds)) : 0;
  const minutes = Math.floor(total / 60);
  const hours = Math.floor(minutes / 60);
  if (rollHours && hours > 0) return `${hours}:${pad(minutes % 60)}:${pad(total % 60)}`;
  return `${padMinutes ? pad(minutes) : minutes}:${pad(total % 60)}`;
}

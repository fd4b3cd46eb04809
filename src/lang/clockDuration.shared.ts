interface ClockDurationOptions {
  readonly padMinutes?: boolean;
  readonly padHours?: boolean;
  /** Shows two-digit hours even if there are none. */
  readonly forceHours?: boolean;
  /** If false, minutes keep counting past 59. */
  readonly rollHours?: boolean;
  readonly rounding?: "floor" | "round" | "ceil";
}

const pad = (value: number, isPadded = true) => String(value).padStart(isPadded ? 2 : 1, "0");

/** Formats seconds as "1:05" or "1:02:05". Negative and non-finite values count as 0. */
export function formatClockDuration(seconds: number, options: ClockDurationOptions = {}): string {
  const { padMinutes = false, padHours = false, forceHours = false, rollHours = true } = options;
  const total = Number.isFinite(seconds) ? Math[options.rounding ?? "floor"](Math.max(0, seconds)) : 0;
  const minutes = Math.floor(total / 60);
  const hours = Math.floor(minutes / 60);
  if (!forceHours && !(rollHours && hours > 0)) return `${pad(minutes, padMinutes)}:${pad(total % 60)}`;
  return `${pad(hours, padHours || forceHours)}:${pad(minutes % 60)}:${pad(total % 60)}`;
}

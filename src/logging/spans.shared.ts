export interface Span {
  readonly start: number;
  readonly end: number;
  readonly replacement: string;
}

/**
 * Like `String.replace`, but the replaced span may extend beyond the match, so that `pattern` (which must be
 * global) can stay simple and avoid backtracking. `toSpan` returns the span to replace for a match; `copied`
 * is the end of the previous span. Matches inside a replaced span are skipped.
 */
export function replaceSpans(
  text: string,
  pattern: RegExp,
  toSpan: (match: RegExpExecArray, copied: number) => Span | undefined,
): string {
  let result = "";
  let copied = 0;
  pattern.lastIndex = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const next = pattern.lastIndex;
    const span = toSpan(match, copied);
    if (span) {
      result += text.slice(copied, span.start) + span.replacement;
      copied = span.end;
    }
    pattern.lastIndex = Math.max(next, copied);
  }
  return copied === 0 ? text : result + text.slice(copied);
}

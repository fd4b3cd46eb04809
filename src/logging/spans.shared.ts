export interface Span {
  readonly start: number;
  readonly end: number;
  readonly replacement: string;
}

/**
 * Replaces parts of a text that begin before, or end behind, what a pattern can match without trying the same
 * characters again and again: the pattern (a global one) finds a sure sign, `toSpan` says what to replace
 * around it. Signs within a replaced part are skipped; `copied` is where the last of them ended.
 */
export function replaceSpans(
  text: string,
  sign: RegExp,
  toSpan: (match: RegExpExecArray, copied: number) => Span | undefined,
): string {
  let result = "";
  let copied = 0;
  sign.lastIndex = 0;
  for (let match = sign.exec(text); match; match = sign.exec(text)) {
    const next = sign.lastIndex;
    const span = toSpan(match, copied);
    if (span) {
      result += text.slice(copied, span.start) + span.replacement;
      copied = span.end;
    }
    sign.lastIndex = Math.max(next, copied);
  }
  return copied === 0 ? text : result + text.slice(copied);
}

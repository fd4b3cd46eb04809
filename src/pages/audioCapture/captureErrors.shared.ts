/*
 * Turns a thrown value into a name and a message of limited length, with tokens, URLs and home
 * folders replaced by placeholders. The one-line form is built from the parts that are already
 * redacted.
 */
import { stringifyValue } from "../../lang/errors.shared.ts";
import { isRecord } from "../../lang/values.shared.ts";

const MAX_ERROR_TEXT_LENGTH = 4096;

const REDACTIONS: readonly (readonly [secret: RegExp, replacement: string])[] = [
  [/(?<![\w-])[\w-]{10,}\.[\w-]{10,}\.[\w-]{10,}/g, "[REDACTED_JWT]"],
  [/\b(bearer\s+)\S+/gi, "$1[REDACTED]"],
  [/\b(?:wss?|https?):\/\/\S+/gi, "[REDACTED_URL]"],
  [/\/Users\/[^/\s]+/g, "~"],
  [/\b[a-z]:\\Users\\[^\\\s]+/gi, "~"],
];

/**
 * Each pattern works on the result of the one before, so a JWT after "bearer" ends up as "bearer
 * [REDACTED]". Cutting first limits how much text the patterns scan.
 */
function redactCaptureText(text: string): string {
  return REDACTIONS.reduce(
    (redacted, [secret, replacement]) => redacted.replace(secret, replacement),
    text.slice(0, MAX_ERROR_TEXT_LENGTH),
  );
}

/** Returns the error's name and message without credentials. The main process matches the message's words. */
export function summarizeError(error: unknown): { name: string; message: string } {
  const isError = isRecord(error) && typeof error.name === "string" && typeof error.message === "string";
  const [name, message] = isError ? [error.name, error.message] : ["Error", stringifyValue(error)];
  return { name: redactCaptureText(String(name)), message: redactCaptureText(String(message)) };
}

export function describeError(error: unknown): string {
  const { name, message } = summarizeError(error);
  return `${name}: ${message}`;
}

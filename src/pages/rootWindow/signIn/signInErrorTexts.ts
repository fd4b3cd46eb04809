import { type TextKey, t } from "../../../i18n/translate.shared.ts";

const MAX_SHOWN_ERROR_LENGTH = 240;

/** Electron puts this before the message of a rejected `invoke`. */
const REMOTE_METHOD_PREFIX = /^Error invoking remote method (?:'[^']*'|"[^"]*"):\s*/i;
const ERROR_NAME_PREFIX = /^(?:AbortError|OAuthError|TimeoutError|Error):\s*/i;
const CANCELLATION = /sign-in was cancell?ed|^(?:the )?user cancell?ed\.?$/i;
const LINE_BREAK_OR_MARKUP = /[\r\n]|<\/?[a-z!].*>/i;
const NETWORK_FAILURE = new RegExp(
  [
    "net::ERR_",
    "ENOTFOUND|EAI_AGAIN|ETIMEDOUT|EHOSTUNREACH|ECONN(?:REFUSED|RESET|ABORTED)|ENET(?:DOWN|UNREACH)",
    "\\bUND_ERR_",
    "fetch failed|failed to fetch|network ?error",
  ].join("|"),
  "i",
);

function clean(message: string): string {
  return message.replace(REMOTE_METHOD_PREFIX, "").replace(ERROR_NAME_PREFIX, "").trim();
}

/** `failure` is a caught error or the error text in the store. */
export function isCancellation(failure: unknown): boolean {
  if (failure instanceof Error) return failure.name === "AbortError" || isCancellation(failure.message);
  if (typeof failure !== "string") return false;
  return (
    failure.replace(REMOTE_METHOD_PREFIX, "").startsWith("AbortError:") || CANCELLATION.test(clean(failure))
  );
}

/** The main process words its errors for the user. Anything that looks like raw output is replaced. */
export function describeErrorText(message: string, fallback: TextKey): string {
  const text = clean(message);
  if (!text || text.length > MAX_SHOWN_ERROR_LENGTH || LINE_BREAK_OR_MARKUP.test(text)) return t(fallback);
  return NETWORK_FAILURE.test(text) ? t("login.error.networkUnavailable") : text;
}

export function describeError(error: unknown, fallback: TextKey): string {
  return error instanceof Error ? describeErrorText(error.message, fallback) : t(fallback);
}

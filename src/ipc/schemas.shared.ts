import * as z from "zod/mini";
import { tryParseUrl } from "../lang/urls.shared.ts";

/**
 * Builds a value on first use and caches it. Schemas are wrapped in this because they are expensive to build
 * and most pages use only a few.
 */
export function once<T>(build: () => T): () => T {
  let built: T | undefined;
  return () => {
    built ??= build();
    return built;
  };
}

const MAX_DESKTOP_IPC_URL_LENGTH = 8192;

export const WORKSPACE_CLIPBOARD_WRITE_CHANNEL = "server-view/write-text-to-clipboard";
export const WORKSPACE_TOUCH_GESTURE_CHANNEL = "workspace-view/trusted-touch-gesture";
export const PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL = "pip/authorize-window-open";
export const PIP_VISIBILITY_CHANNEL = "pip/set-visibility";
export const OS_NOTIFICATION_PERMISSION_CHANNEL = "notifications/os-permission";
export const WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL = "workspace:color-scheme-report";
export const CLIP_SPOOL_APPEND_CHANNEL = "clip-spool:append";
export const CLIP_SPOOL_RELEASE_CHANNEL = "clip-spool:release";
export const CLIP_SPOOL_TAKE_RECOVERED_CHANNEL = "clip-spool:take-recovered";

/** Cancelable DOM event, dispatched in a hosted page before it is discarded, reloaded or navigated away. */
export const DESKTOP_BEFORE_DISCARD_EVENT = "zorbel:desktop-before-discard";

/** Schemes that are never passed to the OS, regardless of the caller or any earlier approval. */
export const HARD_DENIED_EXTERNAL_PROTOCOLS: readonly string[] = [
  "javascript:",
  "file:",
  "chrome:",
  "chrome-extension:",
  "about:",
  "data:",
  "blob:",
  "vbscript:",
  "view-source:",
  "ms-msdt:",
  "search-ms:",
  "search:",
  "ms-officecmd:",
  "ms-appinstaller:",
  "ms-cxh:",
  "ms-cxh-full:",
  "shell:",
  "res:",
  "mk:",
  "its:",
  "ms-its:",
  "hcp:",
  "mhtml:",
  "ms-word:",
  "ms-excel:",
  "ms-powerpoint:",
  "ms-visio:",
  "ms-access:",
  "ms-project:",
  "ms-publisher:",
  "ms-spd:",
  "ms-infopath:",
  "ms-settings:",
  "microsoft-edge:",
  "ldap:",
  "ldaps:",
];

// Aborts validation on failure, so that later checks never process an oversized string.
export const atMost = (length: number) => z.maxLength(length, { abort: true });

/** A string of bounded length, not trimmed. */
export const text = (minLength: number, maxLength: number) =>
  z.string().check(atMost(maxLength), z.minLength(minLength));

export const trimmedText = (minLength: number, maxLength: number) =>
  z.string().check(z.trim(), atMost(maxLength), z.minLength(minLength));

/** A trimmed, non-blank string. `maxLength` applies before trimming. */
export const title = (maxLength: number) => z.string().check(atMost(maxLength), z.trim(), z.minLength(1));

/** `pattern` must be anchored and must limit the length. */
export const textLike = (pattern: RegExp) => z.string().check(z.regex(pattern));

/** An array over `maxLength` is rejected before its items are validated. */
export const list = <T extends z.core.$ZodType>(item: T, maxLength: number) =>
  z.array(item).check(z.maxLength(maxLength));

/**
 * Rejects anything but an ordinary object before Zod enumerates its keys. Zod treats a typed array or a boxed
 * string as an object with one key per element, so a few megabytes from a page would cost seconds and
 * gigabytes. Discriminated unions do not need this: they fail on the discriminator first.
 */
const record = <Fields, Sent>(fields: z.ZodMiniType<Fields, Sent>) =>
  z.pipe(
    z.custom<Sent>((value) => Object.prototype.toString.call(value) === "[object Object]"),
    fields,
  );

/** An object with exactly these fields. */
export const strictRecord = <Shape extends z.core.$ZodShape>(shape: Shape) => record(z.strictObject(shape));

/** An object with at least these fields. Other fields pass through unchecked. */
export const openRecord = <Shape extends z.core.$ZodShape>(shape: Shape) => record(z.looseObject(shape));

export const positiveInteger = once(() => z.int().check(z.positive()));
export const nonNegativeInteger = once(() => z.int().check(z.nonnegative()));
export const positiveNumber = once(() => z.number().check(z.positive()));
export const nonNegativeNumber = once(() => z.number().check(z.nonnegative()));
export const numberBetween = (least: number, most: number) =>
  z.number().check(z.minimum(least), z.maximum(most));

export const id = once(() => trimmedText(1, 512));
export const notificationId = once(() => text(1, 1024));
/** 32 bytes as unpadded base64url: a PKCE challenge or a single-use nonce. */
export const pkceChallenge = once(() => textLike(/^[A-Za-z0-9_-]{43}$/));
export const PARTITION_PATTERN = /^persist:[A-Za-z0-9][A-Za-z0-9._-]{0,254}$/;
export const workspacePartition = once(() => textLike(PARTITION_PATTERN));
export const palvixAccessToken = once(() => text(1, 4096));
export const saneText = once(() => text(0, 20_000));
export const email = once(() => z.string().check(z.refine(isSingleRecipientEmail)));
/** Binary data, which IPC delivers as a `Uint8Array`. */
export const bytes = once(() => z.instanceof(Uint8Array));

export const point = once(() => strictRecord({ x: z.number(), y: z.number() }));
export const normalizedPoint = once(() => strictRecord({ x: numberBetween(0, 1), y: numberBetween(0, 1) }));

type UrlVerdict = "safe" | "unsafe" | "unparsable";

const urlText = (maxLength: number, judge: (text: string) => UrlVerdict, refusal: string) =>
  z.string().check(
    atMost(maxLength),
    z.check<string>(({ value, issues }) => {
      const verdict = judge(value);
      if (verdict === "safe") return;
      issues.push({
        code: "custom",
        input: value,
        ...(verdict === "unsafe" && { message: refusal }),
      });
    }),
  );

function judgeUrl(text: string, isAllowedProtocol: (protocol: string) => boolean): UrlVerdict {
  const url = tryParseUrl(text);
  if (!url) return "unparsable";
  return isAllowedProtocol(url.protocol) && !url.username && !url.password ? "safe" : "unsafe";
}

function judgeHttpUrl(text: string): UrlVerdict {
  return judgeUrl(text, (protocol) => protocol === "https:" || protocol === "http:");
}

function judgeExternalUrl(text: string): UrlVerdict {
  return judgeUrl(text, (protocol) => !HARD_DENIED_EXTERNAL_PROTOCOLS.includes(protocol));
}

export const httpUrlUpTo = (maxLength: number) =>
  urlText(maxLength, judgeHttpUrl, "Expected an HTTP(S) URL without embedded credentials.");

export const httpUrl = once(() => httpUrlUpTo(MAX_DESKTOP_IPC_URL_LENGTH));

export const externalUrl = once(() =>
  urlText(
    MAX_DESKTOP_IPC_URL_LENGTH,
    judgeExternalUrl,
    "Expected a safe external URL without embedded credentials.",
  ),
);

export const noArgs = [] as const;
export const voidResult = once(() => z.void());
export const successResult = once(() => openRecord({ success: z.boolean() }));
export const acceptedResult = once(() => strictRecord({ accepted: z.boolean() }));
export const apiResult = once(() =>
  openRecord({
    success: z.optional(z.boolean()),
    error: z.optional(z.unknown()),
    data: z.optional(z.unknown()),
  }),
);

const EMAIL_ADDRESS_DELIMITER_PATTERN = /[<>()[\],;:"\\]/;
const EMAIL_DOMAIN_LABEL_PATTERN = /^[\p{L}\p{N}](?:[\p{L}\p{N}-]{0,61}[\p{L}\p{N}])?$/u;
const INVISIBLE_CHARACTER_PATTERN = /[\p{Cc}\p{Cf}\s]/u;

function isEmailDomain(domain: string): boolean {
  const labels = domain.split(".");
  return (
    domain.length <= 253 &&
    labels.length >= 2 &&
    labels.every((label) => EMAIL_DOMAIN_LABEL_PATTERN.test(label))
  );
}

/**
 * True for a single plain address: no display name, and nothing that a mail client could parse as a second
 * recipient.
 */
export function isSingleRecipientEmail(address: string): boolean {
  if (address.length > 320) return false;
  const [local, domain, ...rest] = address.split("@");
  if (!local || domain === undefined || rest.length > 0) return false;
  if (local.length > 64 || local.startsWith(".") || local.endsWith(".") || local.includes("..")) return false;
  if (!isEmailDomain(domain)) return false;
  if (EMAIL_ADDRESS_DELIMITER_PATTERN.test(address) || INVISIBLE_CHARACTER_PATTERN.test(address))
    return false;
  const asciiDomain = tryParseUrl(`https://${domain}`)?.hostname;
  if (!asciiDomain) return false;
  const localBytes = new TextEncoder().encode(local).length;
  return (
    localBytes <= 64 &&
    localBytes + 1 + asciiDomain.length <= 254 &&
    asciiDomain.split(".").every((label) => label.length <= 63)
  );
}

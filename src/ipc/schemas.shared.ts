import * as z from "zod/mini";
import { tryParseUrl } from "../lang/urls.shared.ts";

/**
 * A schema is costly to build, and a page that never uses it shouldn't pay for it. So the rules are functions
 * that build their schema when they are first called.
 */
export function once<T>(build: () => T): () => T {
  let built: T | undefined;
  return () => {
    built ??= build();
    return built;
  };
}

export const MAX_DESKTOP_IPC_URL_LENGTH = 8192;

export const WORKSPACE_CLIPBOARD_WRITE_CHANNEL = "server-view/write-text-to-clipboard";
export const WORKSPACE_TOUCH_GESTURE_CHANNEL = "workspace-view/trusted-touch-gesture";
export const PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL = "pip/authorize-window-open";
export const PIP_VISIBILITY_CHANNEL = "pip/set-visibility";
export const OS_NOTIFICATION_PERMISSION_CHANNEL = "notifications/os-permission";
export const WORKSPACE_COLOR_SCHEME_REPORT_CHANNEL = "workspace:color-scheme-report";
export const CLIP_SPOOL_APPEND_CHANNEL = "clip-spool:append";
export const CLIP_SPOOL_RELEASE_CHANNEL = "clip-spool:release";
export const CLIP_SPOOL_TAKE_RECOVERED_CHANNEL = "clip-spool:take-recovered";

/** Cancelable; a workspace page hears it before its document is discarded, reloaded or left. */
export const DESKTOP_BEFORE_DISCARD_EVENT = "zorbel:desktop-before-discard";

/** Schemes that are never handed to the operating system, whoever asks and whatever was approved before. */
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

// Lengths end the check when they fail, so that no later rule reads a text of any size.
export const atMost = (length: number) => z.maxLength(length, { abort: true });

/** Delivered as sent. */
export const text = (minLength: number, maxLength: number) =>
  z.string().check(atMost(maxLength), z.minLength(minLength));

export const trimmedText = (minLength: number, maxLength: number) =>
  z.string().check(z.trim(), atMost(maxLength), z.minLength(minLength));

/** Not blank. The white space around it counts towards its length. */
export const title = (maxLength: number) => z.string().check(atMost(maxLength), z.trim(), z.minLength(1));

/** The pattern must match the whole text and bound its length. */
export const textLike = (pattern: RegExp) => z.string().check(z.regex(pattern));

/** A longer list is refused before any of its items is looked at. */
export const list = <T extends z.core.$ZodType>(item: T, maxLength: number) =>
  z.array(item).check(z.maxLength(maxLength));

/**
 * To Zod a byte array or a boxed text is an object with a field for each element, and it lists them all: a few
 * megabytes from a page would take seconds and gigabytes. (A tagged union refuses them at its tag.)
 */
const record = <Fields, Sent>(fields: z.ZodMiniType<Fields, Sent>) =>
  z.pipe(
    z.custom<Sent>((value) => Object.prototype.toString.call(value) === "[object Object]"),
    fields,
  );

/** With exactly these fields. */
export const strictRecord = <Shape extends z.core.$ZodShape>(shape: Shape) => record(z.strictObject(shape));

/** Other fields are delivered as sent. */
export const openRecord = <Shape extends z.core.$ZodShape>(shape: Shape) => record(z.looseObject(shape));

export const positiveInteger = once(() => z.int().check(z.positive()));
export const nonNegativeInteger = once(() => z.int().check(z.nonnegative()));
export const positiveNumber = once(() => z.number().check(z.positive()));
export const nonNegativeNumber = once(() => z.number().check(z.nonnegative()));
export const numberBetween = (least: number, most: number) =>
  z.number().check(z.minimum(least), z.maximum(most));

export const id = once(() => trimmedText(1, 512));
export const notificationId = once(() => text(1, 1024));
/** The unpadded base64url text of 32 bytes: a PKCE challenge, or a nonce for one use. */
export const pkceChallenge = once(() => textLike(/^[A-Za-z0-9_-]{43}$/));
export const PARTITION_PATTERN = /^persist:[A-Za-z0-9][A-Za-z0-9._-]{0,254}$/;
export const workspacePartition = once(() => textLike(PARTITION_PATTERN));
export const palvixAccessToken = once(() => text(1, 4096));
export const saneText = once(() => text(0, 20_000));
export const email = once(() => z.string().check(z.refine(isSingleRecipientEmail)));
/** Raw bytes, as a message carries them. */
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

/** The answers of the service's workspace hand-off. */
export const workspaceHandoffEnvelopeSchema = once(() =>
  z.looseObject({
    success: z.optional(z.boolean()),
    data: z.optional(z.nullable(z.looseObject({}))),
    errors: z.optional(
      z.nullable(z.array(z.looseObject({ key: z.optional(z.unknown()), message: z.optional(z.unknown()) }))),
    ),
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

/** One plain address: no name, no list, nothing that a mail program could read as a second recipient. */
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

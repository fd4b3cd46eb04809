import { randomUUID } from "node:crypto";
import { isAbsolute } from "node:path";
import * as z from "zod/mini";
import { once, strictRecord, text, textLike } from "../../ipc/schemas.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { tryParseJson } from "../../lang/values.shared.ts";

/* A notification can outlive the process that showed it, so its launch argument says what a click must do. */

const LAUNCH_PREFIX = "zorbel-toast:v1:";
const DOWNLOAD_LAUNCH_PREFIX = "zorbel-download:v1:";
const MAX_LAUNCH_LENGTH = 1536;
const MAX_SERVER_REFERENCE_LENGTH = 512;
const MAX_TARGET_URL_LENGTH = 1024;
const MAC_ID_SEPARATOR = ".";
const RUN_ID_PATTERN = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
const BASE64URL_PATTERN = /^[A-Za-z0-9_-]+$/;

/** Identifies this process in the launch arguments of its notifications. */
export const currentToastRunId = randomUUID();

function isNormalizedHttpsUrl(value: string): boolean {
  const url = tryParseUrl(value);
  return url?.protocol === "https:" && !url.username && !url.password && url.href === value;
}

const toastLaunchTarget = once(() =>
  strictRecord({
    runId: textLike(RUN_ID_PATTERN),
    serverReference: text(1, MAX_SERVER_REFERENCE_LENGTH),
    targetUrl: z.optional(text(1, MAX_TARGET_URL_LENGTH).check(z.refine(isNormalizedHttpsUrl))),
  }),
);

/** Where a click on a toast leads. */
export type ToastLaunchTarget = z.infer<ReturnType<typeof toastLaunchTarget>>;

function parseTarget(value: unknown): ToastLaunchTarget | undefined {
  const parsed = z.safeParse(toastLaunchTarget(), value);
  return parsed.success ? parsed.data : undefined;
}

function encodeLaunch(prefix: string, content: string): string | undefined {
  const launch = prefix + Buffer.from(content).toString("base64url");
  return launch.length <= MAX_LAUNCH_LENGTH ? launch : undefined;
}

function decodeLaunch(prefix: string, launch: unknown): string | undefined {
  if (typeof launch !== "string" || launch.length > MAX_LAUNCH_LENGTH || !launch.startsWith(prefix)) {
    return undefined;
  }
  const encoded = launch.slice(prefix.length);
  return BASE64URL_PATTERN.test(encoded) ? Buffer.from(encoded, "base64url").toString() : undefined;
}

/** Leaves out a target URL that is invalid or too long. Returns undefined if the rest is invalid too. */
export function encodeToastLaunchArguments({
  runId,
  serverReference,
  targetUrl,
}: ToastLaunchTarget): string | undefined {
  const workspaceOnly = { runId, serverReference };
  for (const candidate of targetUrl ? [{ ...workspaceOnly, targetUrl }, workspaceOnly] : [workspaceOnly]) {
    const launch = parseTarget(candidate) && encodeLaunch(LAUNCH_PREFIX, JSON.stringify(candidate));
    if (launch) return launch;
  }
  return undefined;
}

export function decodeToastLaunchArguments(launch: unknown): ToastLaunchTarget | undefined {
  const json = decodeLaunch(LAUNCH_PREFIX, launch);
  return json === undefined ? undefined : parseTarget(tryParseJson(json));
}

/** Returns undefined if the path is relative or too long. */
export function encodeDownloadLaunchArguments(filePath: string): string | undefined {
  return isAbsolute(filePath) ? encodeLaunch(DOWNLOAD_LAUNCH_PREFIX, filePath) : undefined;
}

export function decodeDownloadLaunchArguments(launch: unknown): string | undefined {
  const filePath = decodeLaunch(DOWNLOAD_LAUNCH_PREFIX, launch);
  return filePath && isAbsolute(filePath) && !filePath.includes("\0") ? filePath : undefined;
}

/** macOS has no launch argument, but keeps a notification's id across restarts. */
export function buildMacNotificationId(launch: string): string {
  return randomUUID() + MAC_ID_SEPARATOR + launch;
}

export function readMacNotificationLaunch(id: unknown): string | undefined {
  if (typeof id !== "string" || !id.includes(MAC_ID_SEPARATOR)) return undefined;
  return id.slice(id.indexOf(MAC_ID_SEPARATOR) + 1);
}

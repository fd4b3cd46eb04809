import { app } from "electron";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { isBoundedString } from "../lang/values.shared.ts";
import {
  buildCanonicalDesktopAppAuthCallback,
  parseCurrentDesktopAppAuthCallback,
} from "../palvixProtocol/appAuthCallback.shared.ts";
import {
  DESKTOP_APP_AUTH_CALLBACK_ACTION,
  DESKTOP_APP_AUTH_PROTOCOL,
  getNestedLink,
  INTEGRATION_LINK_ACTIONS,
  MAX_DEEP_LINK_LENGTH,
  OPEN_LINK_ACTION,
} from "../palvixProtocol/appLinks.shared.ts";

const MAX_PENDING_LAUNCH_ARGUMENTS = 32;

// Legacy link formats can still arrive. A sign-in callback in such a format must be reported as failed.
const OWN_PROTOCOLS = [`${DESKTOP_APP_AUTH_PROTOCOL}:`, "zorbel:"];
const CALLBACK_ACTIONS = [DESKTOP_APP_AUTH_CALLBACK_ACTION, "app-auth-callback"];

/** Returns `argv` without the executable and, in unpackaged builds, without the app path. */
export function getProcessArguments(argv: readonly string[] = process.argv): string[] {
  return argv.slice(app.isPackaged ? 1 : 2);
}

/**
 * Returns the switch with which the user chose a secret store on Linux, if any. Chromium keeps its encryption key
 * there, so the saved sign-ins cannot be read without the switch. The last one counts.
 */
export function getSecretStoreArguments(): string[] {
  return process.argv.filter((argument) => argument.startsWith("--password-store=")).slice(-1);
}

/** How the next process handles an argument: open it, complete a sign-in, or report a failed sign-in. */
type LaunchArgument =
  | { readonly kind: "ordinary" | "recoverable-oauth"; readonly value: string }
  | { readonly kind: "interrupted-oauth" };

const INTERRUPTED: LaunchArgument = { kind: "interrupted-oauth" };

function classifyLaunchArgument(argument: string, depth = 0): LaunchArgument {
  if (depth > 1) return INTERRUPTED;
  const url = parseOwnLink(argument);
  if (url && CALLBACK_ACTIONS.includes(url.hostname)) {
    const callback = parseCurrentDesktopAppAuthCallback(argument);
    if (!callback) return INTERRUPTED;
    return { kind: "recoverable-oauth", value: buildCanonicalDesktopAppAuthCallback(callback) };
  }
  const nestedLink = url?.hostname === OPEN_LINK_ACTION && getNestedLink(url);
  if (!nestedLink) return { kind: "ordinary", value: argument };
  const nested = classifyLaunchArgument(nestedLink, depth + 1);
  return nested.kind === "ordinary" ? nested : INTERRUPTED;
}

/** Appends the arguments worth keeping for the next process, and reports whether a sign-in was dropped. */
export function appendBoundedArguments(
  target: string[],
  candidates: readonly unknown[],
): { authenticationInterrupted: boolean } {
  let authenticationInterrupted = false;
  for (const candidate of candidates) {
    if (!isBoundedString(candidate, MAX_DEEP_LINK_LENGTH, false) || candidate.startsWith("--")) continue;
    const argument = classifyLaunchArgument(candidate);
    if (argument.kind === "interrupted-oauth") authenticationInterrupted = true;
    else if (target.includes(argument.value) || isIntegrationLink(argument.value)) continue;
    else if (target.length < MAX_PENDING_LAUNCH_ARGUMENTS) target.push(argument.value);
    else if (argument.kind === "recoverable-oauth") authenticationInterrupted = true;
  }
  return { authenticationInterrupted };
}

export function isSignInCallback(link: string): boolean {
  return (
    isBoundedString(link, MAX_DEEP_LINK_LENGTH, false) && classifyLaunchArgument(link).kind !== "ordinary"
  );
}

/**
 * Integration links carry secrets that only this process can redeem, so they are never saved for the next
 * start.
 */
function isIntegrationLink(link: string): boolean {
  return INTEGRATION_LINK_ACTIONS.includes(parseOwnLink(link)?.hostname.toLowerCase() ?? "");
}

function parseOwnLink(link: string): URL | undefined {
  const url = tryParseUrl(link);
  return url && OWN_PROTOCOLS.includes(url.protocol) ? url : undefined;
}

import { randomBytes } from "node:crypto";
import type { WebContents } from "electron";
import { sha256Base64Url } from "../../lang/sha256.shared.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { openExternal } from "../../state/settings/externalProtocols.ts";
import { onDocumentGone } from "../../workspaceContents/documentLifetimes.ts";
import { keepPage } from "../../workspaceContents/keptPages.ts";
import {
  type BootstrapHandoff,
  buildBootstrapLink,
  parseDesktopIntegrationOAuthDeepLink,
  parseIntegrationBrowserUrl,
} from "./integrationLinks.ts";
import { IntegrationLoopback } from "./integrationLoopback.ts";

/*
 * A hosted page connects an integration through a consent in the system browser. This module catches the
 * browser's way back and passes it, with the PKCE verifier, to the page that started the attempt. The page
 * and the service do the exchange, so the integration's tokens never come here. Never log a code or a URL.
 */

const logger = createLogger("integrationOAuth");

const OWNER_TTL_MS = 15 * MS_PER_MINUTE;
const CODE_VERIFIER_BYTES = 32;

/** In order. Opening the browser ends the first and the third stage, and the handoff ends the second. */
type Stage = "prepared" | "initial-browser" | "handoff-delivered" | "provider-browser";

interface Attempt {
  readonly contents: WebContents;
  readonly codeVerifier: string;
  readonly loopback: IntegrationLoopback;
  readonly releasePage: Undo;
}

/** An attempt at one stage. Every stage has a new record, so comparing records detects any progress. */
interface IntegrationOAuthOwner extends Attempt {
  readonly stage: Stage;
  readonly bootstrapCode: string | undefined;
  /** Checked as well as the timer, which does not run while the machine sleeps. */
  readonly expiresAt: number;
  readonly expiryTimer: NodeJS.Timeout;
}

const pendingOwners = new Map<WebContents, IntegrationOAuthOwner>();

function setPendingOwner(attempt: Attempt, stage: Stage, bootstrapCode?: string): void {
  const { contents } = attempt;
  clearTimeout(pendingOwners.get(contents)?.expiryTimer);
  pendingOwners.set(contents, {
    ...attempt,
    stage,
    bootstrapCode,
    expiresAt: Date.now() + OWNER_TTL_MS,
    expiryTimer: setTimeout(cancelDesktopIntegrationOAuth, OWNER_TTL_MS, contents).unref(),
  });
}

function getPendingOwner(contents: WebContents): IntegrationOAuthOwner | undefined {
  const owner = pendingOwners.get(contents);
  if (owner && owner.expiresAt > Date.now()) return owner;
  cancelDesktopIntegrationOAuth(contents);
  return undefined;
}

export function cancelDesktopIntegrationOAuth(contents: WebContents): void {
  const owner = pendingOwners.get(contents);
  if (!owner) return;
  pendingOwners.delete(contents);
  clearTimeout(owner.expiryTimer);
  owner.releasePage();
  owner.loopback.close();
}

/** Returns a function that cancels the page's attempt, unless it has advanced or been replaced by then. */
export function captureDesktopIntegrationOAuthRetirement(contents: WebContents): () => void {
  const owner = pendingOwners.get(contents);
  return () => {
    if (pendingOwners.get(contents) === owner) cancelDesktopIntegrationOAuth(contents);
  };
}

/** Replaces the page's attempt with a new one and resolves to its PKCE challenge. */
export async function prepareDesktopIntegrationOAuth(contents: WebContents): Promise<string> {
  const cancel = () => cancelDesktopIntegrationOAuth(contents);
  cancel();
  const codeVerifier = randomBytes(CODE_VERIFIER_BYTES).toString("base64url");
  const loopback: IntegrationLoopback = new IntegrationLoopback({
    onTimeout: cancel,
    deliver(handoff) {
      const owner = getPendingOwner(contents);
      if (owner?.loopback !== loopback || !isAwaitingHandoff(owner, handoff)) return false;
      deliverBootstrapHandoff(owner, handoff);
      return true;
    },
  });
  const releasePage = combineUndos(onDocumentGone(contents, cancel), keepPage(contents));
  setPendingOwner({ contents, codeVerifier, loopback, releasePage }, "prepared");

  await loopback.listen();
  if (getPendingOwner(contents)?.loopback !== loopback) loopback.close();
  return sha256Base64Url(codeVerifier);
}

export function getDesktopIntegrationOAuthLoopbackPort(contents: WebContents): number | false {
  const owner = getPendingOwner(contents);
  return owner?.stage === "prepared" && (owner.loopback.port ?? false);
}

/** Sends the browser to the service: first for the handoff, then, with the same code, for the consent. */
export async function startDesktopIntegrationOAuth(contents: WebContents, rawUrl: string): Promise<boolean> {
  const url = parseIntegrationBrowserUrl(rawUrl);
  const owner = getPendingOwner(contents);
  if (!url || !owner) return false;
  const isSecondStart = owner.stage === "handoff-delivered" && owner.bootstrapCode === url.code;
  if (owner.stage !== "prepared" && !isSecondStart) return false;

  setPendingOwner(owner, isSecondStart ? "provider-browser" : "initial-browser", url.code);
  if (owner.loopback.redirectHeldRequest(url.href)) return true;
  const cancelUnlessAdvanced = captureDesktopIntegrationOAuthRetirement(contents);
  try {
    await openExternal(url.href);
    return true;
  } catch (error) {
    cancelUnlessAdvanced();
    logger.warn("Failed to open integration OAuth in the system browser", errorLogFields(error));
    return false;
  }
}

function isAwaitingHandoff(owner: IntegrationOAuthOwner, { code }: BootstrapHandoff): boolean {
  return owner.stage === "initial-browser" && owner.bootstrapCode === code;
}

function deliverBootstrapHandoff(owner: IntegrationOAuthOwner, handoff: BootstrapHandoff): void {
  owner.contents.send("integration-oauth/code-verifier", owner.codeVerifier);
  owner.contents.send("integration-oauth/deep-link", buildBootstrapLink(handoff));
  setPendingOwner(owner, "handoff-delivered", handoff.code);
}

/** Returns true if the link reached a page. */
export function routeDesktopIntegrationOAuthDeepLink(rawLink: string): boolean {
  const link = parseDesktopIntegrationOAuthDeepLink(rawLink);
  if (!link) return false;
  const owners = [...pendingOwners.keys()].flatMap((contents) => getPendingOwner(contents) ?? []);
  if (link.action === "integration-bootstrap") {
    const [owner, ...rivals] = owners.filter((candidate) => isAwaitingHandoff(candidate, link));
    // If two pages claim the code, there is no telling whose handoff this is.
    if (!owner || rivals.length > 0) return false;
    deliverBootstrapHandoff(owner, link);
    return true;
  }
  const recipients = owners.filter(({ stage }) => stage === "provider-browser");
  for (const { contents } of recipients) contents.send("integration-oauth/deep-link", link.canonicalLink);
  return recipients.length > 0;
}

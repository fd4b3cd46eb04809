import type { BrowserWindow, WebContents } from "electron";
import { isProtocolAllowed } from "../../calls/permissions/protocolApproval.ts";
import { isHttpUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog, sanitizeUrlForLog } from "../../logging/scrubbing.shared.ts";
import { askToOpenOutsideLink } from "../../rootWindow/messageBoxes.ts";
import { isActiveTrustedWorkspaceOpener } from "../../serverView/routing/trustedOpener.ts";
import { openExternal } from "../../state/settings/externalProtocols.ts";
import { captureWorkspacePermissionLifetime } from "../../workspaceContents/documentLifetimes.ts";
import { consumeWorkspaceUserGesture, getGestureCount } from "../../workspaceContents/userGestures.ts";

const logger = createLogger("serverView");

interface OutsideLink {
  readonly rootWindow: BrowserWindow;
  readonly page: WebContents;
  readonly url: string;
  /** The page's permission lifetime, captured before the first wait. */
  readonly isPermitted: () => boolean;
}

/** Pages whose question is open. A page gets one at a time, so that a script cannot pile them up. */
const askingPages = new WeakSet<WebContents>();
/** The gesture count of each page at the user's last "Cancel". The page may ask again after the next click. */
const gesturesAtCancel = new WeakMap<WebContents, number>();

/** Opens a cancelled navigation's URL outside the application. Without a recent click, asks the user first. */
export function handleExternalNavigation(rootWindow: BrowserWindow, page: WebContents, url: string): void {
  if (!isActiveTrustedWorkspaceOpener(page)) return;
  const link = { rootWindow, page, url, isPermitted: captureWorkspacePermissionLifetime(page) };
  if (consumeWorkspaceUserGesture(page)) void openExternalIfStillAllowed(link);
  else void askToOpenExternally(link);
}

async function askToOpenExternally(link: OutsideLink): Promise<void> {
  const { rootWindow, page, url } = link;
  if (!isHttpUrl(url) || askingPages.has(page) || rootWindow.isDestroyed()) return;
  if (gesturesAtCancel.get(page) === getGestureCount(page)) return;
  askingPages.add(page);
  try {
    if (await askToOpenOutsideLink(new URL(url).host, rootWindow)) await openExternalIfStillAllowed(link);
    else gesturesAtCancel.set(page, getGestureCount(page));
  } catch (error) {
    warn("[serverView] Could not ask to open an outside page", url, error);
  } finally {
    askingPages.delete(page);
  }
}

async function openExternalIfStillAllowed(link: OutsideLink): Promise<void> {
  const { rootWindow, page, url, isPermitted } = link;
  const isAllowed = await isProtocolAllowed(url).catch((error) =>
    warn("[serverView] Failed to validate redirected URL protocol", url, error),
  );
  if (!isAllowed || rootWindow.isDestroyed() || !isPermitted()) return;
  if (!isActiveTrustedWorkspaceOpener(page)) return;
  await openExternal(url).catch((error) =>
    warn("[serverView] Failed to open redirected URL externally", url, error),
  );
}

function warn(message: string, url: string, error: unknown): void {
  logger.warn(message, { url: sanitizeUrlForLog(url), error: sanitizeErrorForLog(error) });
}

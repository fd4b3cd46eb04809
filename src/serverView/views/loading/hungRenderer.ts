import { type BrowserWindow, dialog, type WebContents } from "electron";
import { t } from "../../../i18n/translate.shared.ts";
import { listenTo } from "../../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import { getLiveRootWindow } from "../../../rootWindow/rootWindow.ts";
import { findServerById } from "../../../servers/serverIdentity.shared.ts";
import { hasCommittedDocument, isFormAnswer } from "../../../workspaceContents/pageState.ts";
import { getKnownServers } from "../../serverReferences.ts";
import { isCarryingLiveMedia } from "../liveMedia.ts";
import { logger } from "../log.ts";
import { findLiveEntryByContentsId, isActiveEntry, type WorkspaceViewEntry } from "../registry.ts";
import { startInitialLoad } from "./initialLoad.ts";

/* When a visible page hangs, the user is asked whether to wait or reload. Hidden pages are left alone. */

const BACKGROUND_HUNG_RENDERER_GRACE_MS = 60_000;
const RENDERER_EXIT_LISTENER_TIMEOUT_MS = 10_000;
const RELOAD_BUTTON = 1;

/** Lasts from 'unresponsive' until 'responsive' or 'render-process-gone'. */
interface Hang {
  readonly ended: AbortController;
  /** The user is prompted at most once per hang. */
  wasPromptedThisHang: boolean;
  /** Stays set after firing, so that a background hang is rechecked only once. */
  backgroundTimer?: ReturnType<typeof setTimeout>;
}

const hangs = new WeakMap<WebContents, Hang>();

export function watchForHungRenderer(entry: WorkspaceViewEntry): Undo {
  const { webContents } = entry;
  const endHang = () => {
    const hang = hangs.get(webContents);
    hangs.delete(webContents);
    clearTimeout(hang?.backgroundTimer);
    hang?.ended.abort();
  };
  const page = listenTo(webContents);
  page.on("unresponsive", () => handleUnresponsive(entry));
  page.on("responsive", endHang);
  page.on("render-process-gone", endHang);
  return combineUndos(page.stop, endHang);
}

/** Electron may emit 'unresponsive' several times for one hang. */
function handleUnresponsive(entry: WorkspaceViewEntry): void {
  const hang = hangs.get(entry.webContents) ?? { ended: new AbortController(), wasPromptedThisHang: false };
  hangs.set(entry.webContents, hang);
  if (!needsAttention(entry, hang)) return;
  const host = getHostShowing(entry);
  if (host) void prompt(host, entry, hang);
  else
    hang.backgroundTimer ??= setTimeout(
      recheckBackgroundHang,
      BACKGROUND_HUNG_RENDERER_GRACE_MS,
      entry,
      hang,
    );
}

function recheckBackgroundHang(entry: WorkspaceViewEntry, hang: Hang): void {
  if (!needsAttention(entry, hang)) return;
  const host = getHostShowing(entry);
  if (host) {
    void prompt(host, entry, hang);
    return;
  }
  const details = { webContentsId: entry.webContentsId };
  logger.warn("[wcv] a background workspace renderer stopped responding; leaving it for the user", details);
}

/** Skips pages with DevTools open: one paused at a breakpoint also looks unresponsive. */
function needsAttention({ webContents }: WorkspaceViewEntry, hang: Hang): boolean {
  return !hang.wasPromptedThisHang && !webContents.isDestroyed() && !webContents.isDevToolsOpened();
}

/** Returns the host window if the user can see the view in it. */
function getHostShowing(entry: WorkspaceViewEntry): BrowserWindow | undefined {
  const host = getLiveRootWindow();
  return isActiveEntry(entry) && host?.isVisible() && !host.isMinimized() ? host : undefined;
}

async function prompt(host: BrowserWindow, entry: WorkspaceViewEntry, hang: Hang): Promise<void> {
  const { webContents, webContentsId } = entry;
  const { signal } = hang.ended;
  hang.wasPromptedThisHang = true;
  logger.warn("[wcv] workspace renderer stopped responding; asking the user", { webContentsId });
  try {
    const { response } = await dialog.showMessageBox(host, {
      type: "warning",
      message: t("dialog.workspaceUnresponsive.message", { workspace: resolveWorkspaceDisplayName(entry) }),
      detail: t(`dialog.workspaceUnresponsive.${isCarryingLiveMedia(entry) ? "detailLiveMedia" : "detail"}`),
      buttons: [t("dialog.workspaceUnresponsive.wait"), t("dialog.workspaceUnresponsive.reload")],
      defaultId: 0,
      cancelId: 0,
      noLink: true,
      signal,
    });
    if (response === RELOAD_BUTTON && !signal.aborted) restartRenderer(webContents);
  } catch (error) {
    logger.warn("[wcv] could not show the unresponsive-workspace prompt", error);
  }
}

function resolveWorkspaceDisplayName({ serverId, serverUrl }: WorkspaceViewEntry): string {
  return findServerById(getKnownServers(), serverId)?.title || tryParseUrl(serverUrl)?.hostname || serverUrl;
}

/** A hung renderer would never process a normal reload. Returns false if the page is not hung. */
export function reloadIfRendererHung(contents: WebContents): boolean {
  if (!hangs.has(contents)) return false;
  logger.warn("[wcv] reloading a hung workspace renderer in a fresh process");
  restartRenderer(contents);
  return true;
}

/** Ends the page's process and loads the page again in a new one. */
export function restartRenderer(contents: WebContents): void {
  if (contents.isDestroyed()) return;
  const reloadIfAlive = () => {
    if (contents.isDestroyed()) return;
    // A view that hung before its first load committed has nothing to reload, and a `reload()` would send a form again.
    const mustLoadUrl = !hasCommittedDocument(contents) || isFormAnswer(contents);
    const entry = mustLoadUrl && findLiveEntryByContentsId(contents.id);
    if (entry) startInitialLoad(entry);
    else contents.reload();
  };
  const page = listenTo(contents);
  // Deferred: Chromium is still tearing down the old process during 'render-process-gone'.
  page.once("render-process-gone", () => setImmediate(reloadIfAlive));
  setTimeout(page.stop, RENDERER_EXIT_LISTENER_TIMEOUT_MS).unref();
  try {
    contents.forcefullyCrashRenderer();
  } catch (error) {
    page.stop();
    logger.warn("[wcv] failed to terminate a hung workspace renderer", error);
  }
}

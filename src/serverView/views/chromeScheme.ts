/*
 * Works out one light or dark scheme from what the pages report, falling back to the OS theme, and
 * passes on changes. Reports, destroyed pages, workspace switches and OS theme changes all end in
 * `syncChromeScheme`, which compares the result with the last values. Listeners hear about the
 * reported scheme, which may be null, while pages get the resolved one.
 */
import { nativeTheme, type WebContents } from "electron";
import { WORKSPACE_CHROME_SCHEME_CHANNEL } from "../../ipc/boundaryMessages.shared.ts";
import { createListeners } from "../../lang/listeners.shared.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { type ChromeScheme, getOsChromeScheme } from "../../rootWindow/chrome.ts";
import { subscribeActiveWorkspaceChange } from "../../workspaceContents/workspaceContents.ts";
import { applyWorkspaceBackgroundColor } from "./backgroundColor.ts";
import { logger, warnOnFailure } from "./log.ts";
import { getLiveEntries, isActiveEntry, type WorkspaceViewEntry } from "./registry.ts";

/* The window's light or dark scheme follows the active workspace, and is sent to every hosted page. */

const reportedSchemes = new WeakMap<WebContents, ChromeScheme>();
/**
 * These two are tracked apart because one can change without the other. With a dark OS theme, a
 * first report of "dark" moves this from null to "dark", but the resolved scheme stays "dark" and
 * no page is sent anything.
 */
let lastReportedScheme: ChromeScheme | null = null;
let lastChromeScheme: ChromeScheme | null = null;

const chromeSchemeListeners = createListeners<[reported: ChromeScheme | null]>((error) =>
  logger.warn("[wcv] chrome scheme listener failed", error),
);

export const subscribeChromeScheme = chromeSchemeListeners.add;

/** If the active tab hasn't reported a scheme yet, uses one from another tab of its workspace. */
function getReportedChromeScheme(): ChromeScheme | null {
  const entries = getLiveEntries();
  const active = entries.find(isActiveEntry);
  if (!active) return null;
  // The active entry comes first so that its own report wins. It occurs again in the filtered
  // part, which changes nothing.
  const candidates = [active, ...entries.filter(({ serverId }) => serverId === active.serverId)];
  return candidates.map(({ webContents }) => reportedSchemes.get(webContents)).find(Boolean) ?? null;
}

export function getChromeScheme(): ChromeScheme {
  return getReportedChromeScheme() ?? getOsChromeScheme();
}

export function reportWorkspaceColorScheme(contents: WebContents, scheme: ChromeScheme): void {
  // Checked before the report is stored, so that repeated reports from one page add only one
  // 'destroyed' listener.
  if (!reportedSchemes.has(contents)) contents.once("destroyed", syncChromeScheme);
  reportedSchemes.set(contents, scheme);
  syncChromeScheme();
}

function syncChromeScheme(): void {
  const reported = getReportedChromeScheme();
  if (reported !== lastReportedScheme) {
    lastReportedScheme = reported;
    chromeSchemeListeners.notify(reported);
  }
  const scheme = reported ?? getOsChromeScheme();
  if (scheme === lastChromeScheme) return;
  lastChromeScheme = scheme;
  for (const entry of getLiveEntries()) sendChromeScheme(entry, scheme);
}

export function sendChromeScheme({ webContents }: WorkspaceViewEntry, scheme = getChromeScheme()): void {
  webContents.send(WORKSPACE_CHROME_SCHEME_CHANNEL, scheme);
}

/** Keeps the scheme in sync with the active view and the OS theme. */
export function followChromeScheme(): Undo {
  const theme = listenTo(nativeTheme);
  theme.on("updated", applyOsThemeChange);
  return combineUndos(theme.stop, subscribeActiveWorkspaceChange(syncChromeScheme));
}

function applyOsThemeChange(): void {
  const scheme = getChromeScheme();
  for (const entry of getLiveEntries()) {
    // Wrapped per entry, so that a failure in one view does not keep the others from being
    // updated.
    warnOnFailure("[wcv] failed to apply the OS theme change", () => {
      sendChromeScheme(entry, scheme);
      applyWorkspaceBackgroundColor(entry);
    });
  }
  // Set before the sync, which then finds the scheme unchanged and does not send it to the pages a
  // second time.
  lastChromeScheme = scheme;
  syncChromeScheme();
}

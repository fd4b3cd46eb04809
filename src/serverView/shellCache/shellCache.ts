import { join } from "node:path";
import { app, powerMonitor, type Session, session, type WebContents } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { MS_PER_HOUR } from "../../lang/time.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isMeetingDisruptionRisk } from "../../workspaceContents/disruptionRisk.ts";
import { watchLoadsForFallback } from "./shellFallback.ts";
import { resolveEligibleShellGroup, type ShellGroup } from "./shellGroups.ts";
import type { ShellWarmTarget } from "./shellRequests.ts";
import { ShellStoreServing } from "./shellServing.ts";
import { ShellStore } from "./shellStore.ts";
import { ShellStoreWarmer } from "./shellWarmer.ts";

/* Keeps the static part of the web application on disk, so that a workspace opens without the network. */

const logger = createLogger("shell-store");

const VOLUME_NAME = "zorbel-shell";
/** In memory, and shared with no workspace, so that no cookie can make a download personal. */
const CACHE_PARTITION = "zorbel-shell-store";
const REVALIDATE_INTERVAL_MS = 4 * MS_PER_HOUR;

function createShellCache() {
  const store = new ShellStore(join(app.getPath("userData"), VOLUME_NAME));
  const cacheSession = session.fromPartition(CACHE_PARTITION);
  const targets = new Map<ShellGroup, ShellWarmTarget>();
  const warmer = new ShellStoreWarmer(store, () => isMeetingDisruptionRisk());
  const serving = new ShellStoreServing(
    store,
    {
      onModeChange(group, mode, reason) {
        logger.info("shell store mode", { mode, reason });
        warmIfOnNetwork(group, { force: true });
      },
    },
    cacheSession,
  );

  function warmIfOnNetwork(group: ShellGroup, options?: { force: boolean }): void {
    const target = targets.get(group);
    if (target && serving.getMode(group) === "network") warmer.schedule(target, options);
  }

  function revalidate(): void {
    serving.probeSoon();
    for (const group of targets.keys()) warmIfOnNetwork(group);
  }

  const revalidation = setInterval(revalidate, REVALIDATE_INTERVAL_MS).unref();
  const power = listenTo(powerMonitor);
  power.on("resume", revalidate);
  power.on("unlock-screen", revalidate);

  /** Returns the group of the URL's origin, if it has one. */
  function register(workspaceSession: Session, rawUrl: string): ShellGroup | undefined {
    const url = tryParseUrl(rawUrl);
    const group = url && resolveEligibleShellGroup(url);
    if (!group) return undefined;
    targets.set(group, { session: cacheSession, origin: url.origin, group });
    serving.register(workspaceSession, url.origin);
    return group;
  }

  return {
    register,
    registerRedirect(workspaceSession: Session, serverUrl: string, pagesOrigin: string): void {
      serving.registerRedirect(workspaceSession, serverUrl, pagesOrigin);
    },
    attach(contents: WebContents): void {
      watchLoadsForFallback(contents, {
        handleConnectionFailure: (url) => serving.handleConnectionFailure(url),
        onLoaded(pageUrl) {
          // The service may have redirected the page to the workspace's regional host, which has its own group.
          const group = register(contents.session, pageUrl);
          if (group) warmIfOnNetwork(group);
        },
      });
    },
    stop(): void {
      clearInterval(revalidation);
      power.stop();
      warmer.stop();
      serving.dispose();
    },
  };
}

let cache: ReturnType<typeof createShellCache> | undefined;

/** Reads nothing from disk. The functions below do nothing until this has been called. */
export function initializeShellStore(): void {
  cache ??= createShellCache();
}

/** Must be called before the view's first load, which the store answers if the OS is offline. */
export function registerShellStoreWorkspaceSession(workspaceSession: Session, serverUrl: string): void {
  cache?.register(workspaceSession, serverUrl);
}

/** Must be called before the first load of a workspace whose pages the service redirects to `pagesOrigin`. */
export function registerShellStoreRedirect(
  workspaceSession: Session,
  serverUrl: string,
  pagesOrigin: string,
): void {
  cache?.registerRedirect(workspaceSession, serverUrl, pagesOrigin);
}

export function attachShellStoreToWorkspace(contents: WebContents): void {
  cache?.attach(contents);
}

/** Called by the drain rather than on 'before-quit', since the user may still decline that quit. */
export function stopShellStore(): void {
  cache?.stop();
}

import { invokeValidated } from "../../ipc/workspaceCalls.bridge.ts";
import { sleep } from "../../lang/time.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { logger } from "./bridgeLog.bridge.ts";

const WORKSPACE_SERVER_URL_RETRY_DELAYS_MS = [100, 300, 900, 2700];

let serverUrl: string | undefined;

/** Returns the URL under which the main process knows this workspace, or the page's root until it is known. */
export function getWorkspaceServerUrl(): string {
  return serverUrl ?? tryParseUrl("/", location.href)?.href ?? "";
}

/** Retries, because the page can start before the main process has registered its view. */
export async function discoverWorkspaceServerUrl(): Promise<void> {
  const ask = async () => {
    serverUrl = (await invokeValidated("server-view/get-url")) || undefined;
  };
  for (const delay of WORKSPACE_SERVER_URL_RETRY_DELAYS_MS) {
    await ask().catch(() => {});
    if (serverUrl) return;
    await sleep(delay);
  }
  try {
    await ask();
    if (!serverUrl) logger.warn("[Zorbel] Workspace server URL is unavailable");
  } catch (error) {
    logger.error("[Zorbel] Failed to learn the workspace server URL", error);
  }
}

import { randomUUID } from "node:crypto";
import { WORKSPACE_SERVERS } from "../../../service/workspaces.ts";
import type { Server } from "../../../src/servers/server.shared.ts";
import { getServerId } from "../../../src/servers/serverIdentity.shared.ts";
import type { Page } from "../page.ts";
import { type SignedInOptions, startSignedIn } from "../signedIn.ts";

function withTabs(server: Server, paths: readonly string[]): Server {
  const tabs = paths.map((path) => ({
    id: randomUUID(),
    title: path,
    url: server.url + path,
    active: false,
  }));
  return { ...server, tabs };
}

export const LARKSPUR = withTabs(WORKSPACE_SERVERS[0]!, [
  "chats/studio",
  "documents/colour-notes",
  "settings",
]);
export const TIDEWATER = withTabs(WORKSPACE_SERVERS[1]!, [
  "chats/models",
  "documents/tide-gauge",
  "settings",
]);

/**
 * Starts the application with two workspaces of three unloaded tabs each, and returns drivers for the tabs.
 */
export async function startWithTabs(options: SignedInOptions = {}, others: readonly Server[] = []) {
  const servers = [LARKSPUR, TIDEWATER, ...others];
  const application = await startSignedIn(options, servers);
  const { automation, waitFor } = application;
  // Raise the 'unresponsive' timeout, so that a page on a busy machine is not reported as hung.
  await automation.pages.setHangTimeout(60_000);
  const window = await application.page("index.html");
  const readWindow = async () => (await automation.windows.list())[0]!;

  /**
   * Waits until the window shows exactly one view, at `url` and not `other`, and its web app has rendered.
   */
  async function shownPage(url: string, other?: Page): Promise<Page> {
    const { id } = await waitFor(`${url} to be the only visible view`, async () => {
      const [{ pages: layers }, pages] = await Promise.all([readWindow(), automation.pages.list()]);
      const page = pages.find(({ id }) => layers.length === 2 && id === layers[1]?.id && id !== other?.id);
      return page?.url.startsWith(url) && !page.loading && !page.crashed && page;
    });
    const page = await application.page({ id });
    await page.waitFor("document.documentElement.dataset.zorbelAppRendered");
    return page;
  }

  async function clickTab(server: Server, tabIndex: number): Promise<void> {
    const position = servers.indexOf(server) + 1;
    await window.click(`.side-bar li:nth-child(${position}) .workspace-button`);
    await window.click(
      `.workspace:nth-child(${position} of .workspace) .tab:nth-child(${tabIndex + 1} of .tab)`,
    );
  }

  return {
    application,
    window,
    readWindow,
    shownPage,
    clickTab,
    async show(server: Server, tabIndex: number): Promise<Page> {
      await clickTab(server, tabIndex);
      return shownPage(server.tabs![tabIndex]!.url);
    },
    /** Invokes an IPC channel from the root page, for the given tab. */
    invokeForTab<Result>(
      channel: string,
      server: Server,
      tabIndex: number,
      extra: object = {},
    ): Promise<Result> {
      const request = { serverId: getServerId(server), tabId: server.tabs![tabIndex]!.id, ...extra };
      return window.evaluate(`desktopIpc.invoke(${JSON.stringify(channel)}, ${JSON.stringify(request)})`);
    },
  };
}

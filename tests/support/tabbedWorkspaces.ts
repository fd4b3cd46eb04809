/*
 * Gives two fixed workspaces their tabs at import, starts the signed-in application on them and
 * returns drivers for those tabs. Clicks and IPC requests go through the root page, while the
 * result of a click is read from the automation's window and page lists. The server objects passed
 * to the drivers must be the ones the application was started with, because positions and tab ids
 * are taken from them.
 */
import { randomUUID } from "node:crypto";
import { WORKSPACE_SERVERS } from "../../service/workspaces.ts";
import type { Server } from "../../src/servers/server.shared.ts";
import { getServerId } from "../../src/servers/serverIdentity.shared.ts";
import type { StartOptions } from "./application.ts";
import type { Page } from "./page.ts";
import { startSignedIn } from "./signedIn.ts";

function withTabs(server: Server, paths: readonly string[]): Server {
  // The path is appended as it is, so the server's URL has to end with a slash.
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

/** Two workspaces with three tabs each, of which none has been looked at yet, and what a person does with them. */
export async function startWithTabs(options: StartOptions = {}, others: readonly Server[] = []) {
  const servers = [LARKSPUR, TIDEWATER, ...others];
  const application = await startSignedIn(options, servers);
  const { automation, waitFor } = application;
  // A busy machine is no hanging page.
  await automation.pages.setPatience(60_000);
  const window = await application.page("index.html");
  const readWindow = async () => (await automation.windows.list())[0]!;

  /** The only page that lies over the window's own, once it shows the workspace's application. */
  async function shownPage(url: string, other?: Page): Promise<Page> {
    const { id } = await waitFor(`${url} alone in the window`, async () => {
      // The window's first layer is its own page and the second is the tab's view. Any other
      // number of layers means that the switch is not finished, so the probe goes on.
      const [{ pages: layers }, pages] = await Promise.all([readWindow(), automation.pages.list()]);
      const page = pages.find(({ id }) => layers.length === 2 && id === layers[1]?.id && id !== other?.id);
      return page?.url.startsWith(url) && !page.loading && !page.crashed && page;
    });
    // Looks the page up by id, since several pages may have a URL with the same start.
    const page = await application.page((candidate) => candidate.id === id);
    await page.waitFor("document.documentElement.dataset.zorbelAppRendered");
    return page;
  }

  async function turnTo(server: Server, tabIndex: number): Promise<void> {
    // `indexOf` compares by reference: a copy of a server gives place 0, which no element matches.
    // For TIDEWATER and tab index 2, the clicks go to the second workspace and its third tab.
    const place = servers.indexOf(server) + 1;
    await window.click(`.side-bar li:nth-child(${place}) .workspace-button`);
    await window.click(
      `.workspace:nth-child(${place} of .workspace) .tab:nth-child(${tabIndex + 1} of .tab)`,
    );
  }

  return {
    application,
    window,
    readWindow,
    shownPage,
    turnTo,
    async show(server: Server, tabIndex: number): Promise<Page> {
      await turnTo(server, tabIndex);
      return shownPage(server.tabs![tabIndex]!.url);
    },
    /** As the window's page asks it of a tab's view. */
    ask<Answer>(channel: string, server: Server, tabIndex: number, more: object = {}): Promise<Answer> {
      // `more` comes last, so it can also replace the two ids.
      const request = { serverId: getServerId(server), tabId: server.tabs![tabIndex]!.id, ...more };
      return window.evaluate(`desktopIpc.invoke(${JSON.stringify(channel)}, ${JSON.stringify(request)})`);
    },
  };
}

import { EventEmitter } from "node:events";
import type { TestContext } from "node:test";
import { app, type WebContents } from "electron";
import { createWorkspaceRecords, showAccount } from "./accounts/testWorkspaces.ts";
import { freshModules } from "./freshModules.ts";
import { SimulatedWorkspace } from "./notifications/simulatedPalvix.ts";
import { ADA, createAdaToken, fakeNotifierNetwork, TestSocket } from "./notifications/testNotifierNetwork.ts";

/* Starts the notifiers of several workspaces, with simulated pages and a simulated service. */

export async function startTestNotifiers(t: TestContext, count: number) {
  const workspaces = Array.from({ length: count }, (_, index) => new SimulatedWorkspace(index));
  const findWorkspace = (url: string) =>
    workspaces.find(({ label }) => new URL(url).hostname.startsWith(`${label}.`))!;
  const network = fakeNotifierNetwork(t, async (request) => {
    const workspace = findWorkspace(request.url);
    await new Promise((resolve) => setTimeout(resolve, 50));
    if (!workspace.isReachable) {
      // An earlier snapshot may have been dropped for this one.
      workspace.snapshotAt = 0;
      throw new Error("net::ERR_CONNECTION_RESET");
    }
    if (!request.url.endsWith("/user/workspace-unseen-counts")) return workspace.answer(request);
    return {
      result: workspaces.map(({ workspaceUserId, unreadCount }) => ({
        workspace_user_id: workspaceUserId,
        unread_message_count: unreadCount,
      })),
    };
  });
  const { onCreate } = TestSocket;
  TestSocket.onCreate = (socket) => {
    onCreate(socket);
    findWorkspace(socket.url.href).accept(socket);
  };

  const electron = import.meta.resolve("./testElectron.ts");
  const load = freshModules(import.meta.url, { electron });
  const store = await load<typeof import("../store/store.shared.ts")>("../store/store.shared.ts");
  const contents = await load<typeof import("../workspaceContents/workspaceContents.ts")>(
    "../workspaceContents/workspaceContents.ts",
  );
  const { trackPageState } = await load<typeof import("../workspaceContents/pageState.ts")>(
    "../workspaceContents/pageState.ts",
  );
  const { setUpTranslator } = await load<typeof import("../i18n/translate.shared.ts")>(
    "../i18n/translate.shared.ts",
  );
  const { WorkspaceNotifiers } = await load<
    typeof import("../notifications/notifiers/workspaceNotifiers.ts")
  >("../notifications/notifiers/workspaceNotifiers.ts");
  await setUpTranslator();
  store.markStoreReady();

  const records = workspaces.map((workspace) => createWorkspaceRecords(workspace, ADA.userHash));
  showAccount(store, records, ADA.userHash, createAdaToken());
  const notifiers = new WorkspaceNotifiers();
  t.after(async () => {
    notifiers.stop();
    await network.advance(1000);
  });

  /** A hosted page as far as the notifiers look at it. */
  class TestWorkspacePage extends EventEmitter {
    static count = 0;
    readonly id = 1_000_000 + ++TestWorkspacePage.count;
    readonly serverId: string;
    /** When the present document finished loading. */
    loadedAt: number | undefined;
    #state: "loading" | "idle" | "crashed" | "destroyed" = "idle";

    constructor(index: number, tabId = "__home__") {
      super();
      const { server, entry } = records[index]!;
      this.serverId = entry.serverId;
      const page = this as unknown as WebContents;
      app.emit("web-contents-created", {}, page);
      trackPageState(page);
      contents.registerPage({
        contents: page,
        serverUrl: server.url,
        serverReference: this.serverId,
        tabId,
      });
    }

    isDestroyed = () => this.#state === "destroyed";
    isCrashed = () => this.#state === "crashed";
    isLoadingMainFrame = () => this.#state === "loading";

    startLoad(httpResponseCode = 200): void {
      this.loadedAt = undefined;
      this.#state = "loading";
      this.emit("did-start-loading");
      this.emit("did-navigate", {}, "", httpResponseCode);
    }

    /** As for a click on a download: the navigation ends without a new document. */
    startDownload(): void {
      this.#state = "loading";
      this.emit("did-start-loading");
      this.emit("did-start-navigation", { isMainFrame: true, isSameDocument: false });
      this.emit("did-fail-load", {}, -3, "", "", true);
      this.#state = "idle";
    }

    finishLoad(): void {
      this.loadedAt = Date.now();
      this.#state = "idle";
      this.emit("did-finish-load");
    }

    /** As in Chromium, an error page finishes loading afterwards. */
    failLoad(errorCode = -105): void {
      this.emit("did-fail-provisional-load", {}, errorCode, "", "", true);
      this.emit("did-fail-load", {}, errorCode, "", "", true);
      this.finishLoad();
      this.loadedAt = undefined;
    }

    crash(): void {
      this.loadedAt = undefined;
      this.#state = "crashed";
      this.emit("render-process-gone", {}, {});
    }

    destroy(): void {
      this.loadedAt = undefined;
      this.#state = "destroyed";
      contents.forgetPage(this.id);
      this.emit("destroyed");
    }
  }

  return {
    ...network,
    load,
    store,
    workspaces,
    notifiers,
    TestWorkspacePage,
    serverIds: records.map(({ entry }) => entry.serverId),
    readBadges: () => store.getState().servers.map(({ badge }) => badge),
  };
}

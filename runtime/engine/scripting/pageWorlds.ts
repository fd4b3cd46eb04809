/*
 * Puts the scripts for the page's world and the bridge world into the browser, to run in each new
 * document, and passes on what they send back. `install` comes first, as it stores the scripts
 * that `renewBridge` needs. From then on, contexts are tracked as they come and go, so that a
 * binding call can be traced to its frame and handed to the channels or the reports.
 */
import { runSettings } from "../../settings.ts";
import { createEvent, emitSafely } from "../../shell/shellEvents.ts";
import type { DevtoolsSession } from "../browser/connection.ts";
import type { Page } from "../pages/chromiumPage.ts";
import {
  BRIDGE_WORLD,
  composeBridgeWorld,
  composePageWorld,
  createWorldSettings,
  type WorldScripts,
} from "./worldScripts.ts";

type Sender = Pick<DevtoolsSession, "send" | "sendAndForget">;

/** Installs the stand-in's scripts in a page's main world and bridge world, and routes their messages. */
export class PageWorlds {
  readonly settings = createWorldSettings();
  readonly #page: Page;
  #scripts: WorldScripts | undefined;
  /**
   * The identifier is a promise, so that the source can be recorded before the browser has
   * replied.
   */
  #bridge: { readonly source: string; readonly identifier: Promise<string> } | undefined;

  constructor(page: Page) {
    this.#page = page;
  }

  install(devtools: DevtoolsSession, scripts: WorldScripts): void {
    this.#scripts = scripts;
    // A newly attached session has none of the earlier scripts, so the bridge script must be added
    // even if its source is unchanged.
    this.#bridge = undefined;
    // Listening starts before the commands are sent, so that no event they cause is missed.
    this.#follow(devtools);
    const { report, send } = this.settings;
    devtools.sendAndForget("Runtime.addBinding", { name: report });
    // Limited to the bridge world, so the page's own scripts do not find this binding.
    devtools.sendAndForget("Runtime.addBinding", { name: send, executionContextName: BRIDGE_WORLD });
    devtools.sendAndForget("Page.addScriptToEvaluateOnNewDocument", {
      source: composePageWorld(scripts, this.settings),
    });
    const { pageScript } = runSettings();
    if (pageScript) devtools.sendAndForget("Page.addScriptToEvaluateOnNewDocument", { source: pageScript });
    void this.renewBridge(devtools);
  }

  /** Reinstalls the bridge script if its file or `process.env` has changed. Called before each load. */
  async renewBridge(devtools: Sender = this.#page.devtools): Promise<void> {
    const { preload } = this.#page.preferences;
    // A crashed page does not respond to commands until it is reloaded.
    if (preload === undefined || !this.#scripts || this.#page.isCrashed) return;
    const source = this.#readBridge(preload, this.#scripts);
    const former = this.#bridge;
    // If composing failed, the former bridge script stays installed.
    if (source === undefined || source === former?.source) return;

    const added = devtools.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: BRIDGE_WORLD });
    // A failed command yields an empty identifier instead of a rejection, so waiting for it here
    // or in a later call does not throw.
    const identifier = added.then(
      (result) => result.identifier,
      () => "",
    );
    // Recorded before anything is awaited: a second call in the meantime compares with the new
    // source and does not add it twice.
    this.#bridge = { source, identifier };
    if (former) {
      devtools.sendAndForget("Page.removeScriptToEvaluateOnNewDocument", {
        identifier: await former.identifier,
      });
    }
    // Whoever awaits this method can start a load knowing that the browser has replied to the new
    // script.
    await identifier;
  }

  #readBridge(preload: string, scripts: WorldScripts): string | undefined {
    const { contents, preferences } = this.#page;
    try {
      return composeBridgeWorld(scripts, this.settings, { ...preferences, preload });
    } catch (error) {
      emitSafely(contents, "preload-error", createEvent(), preload, error);
      return undefined;
    }
  }

  #follow(devtools: DevtoolsSession): void {
    const { frames, channels, reports } = this.#page;
    devtools.on("Runtime.executionContextCreated", ({ context }) => {
      const { id, world, frameId } = frames.addContext(context);
      const frame = frames.find(frameId);
      // The frame's channel opens only now, because it needs the id of a bridge context that
      // exists.
      if (frame && world === "bridge") channels.open(frame, id);
      if (world === "page") this.#page.appearance.sendVisibility(devtools, id);
    });
    devtools.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
      frames.removeContext(executionContextId),
    );
    devtools.on("Runtime.executionContextsCleared", () => frames.removeAllContexts());
    devtools.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      // Calls from a context that no longer belongs to a known frame are dropped.
      const frame = frames.frameOfContext(executionContextId);
      if (frame && name === this.settings.send) channels.receive(frame, payload);
      if (frame && name === this.settings.report) reports.receive(frame, payload);
    });
  }
}

/*
 * Installs the scripts and bindings of a page's two worlds and passes on what comes back from
 * them. `install` comes first: it keeps the scripts, subscribes to the runtime events and
 * registers everything once. Later calls of `renewBridge` swap the bridge script when its composed
 * source has changed. Binding calls are traced to their frame and go to the page's channels or
 * reports, depending on the binding's name.
 */
import { createEvent, emitSafely } from "../shell/shellEvents.ts";
import type { Page } from "./chromiumPage.ts";
import type { DevtoolsSession } from "./connection.ts";
import {
  BRIDGE_WORLD,
  composeBridgeWorld,
  composePageWorld,
  createWorldSettings,
  type WorldScripts,
} from "./worldScripts.ts";

type Sender = Pick<DevtoolsSession, "send" | "tell">;

/** The two worlds of a page: what is installed in them, and what they say. */
export class PageWorlds {
  readonly settings = createWorldSettings();
  readonly #page: Page;
  #scripts: WorldScripts | undefined;
  /**
   * The bridge script registered last. Its identifier promise resolves even when the registration
   * fails, so a later renewal can wait for it.
   */
  #bridge: { readonly source: string; readonly identifier: Promise<string> } | undefined;

  constructor(page: Page) {
    this.#page = page;
  }

  install(devtools: DevtoolsSession, scripts: WorldScripts): void {
    this.#scripts = scripts;
    // Subscribes before the commands below, so that no event they cause is missed.
    this.#follow(devtools);
    const { report, send } = this.settings;
    devtools.tell("Runtime.addBinding", { name: report });
    // Only contexts named `BRIDGE_WORLD` get this binding, while `report` above has no such limit.
    devtools.tell("Runtime.addBinding", { name: send, executionContextName: BRIDGE_WORLD });
    devtools.tell("Page.addScriptToEvaluateOnNewDocument", {
      source: composePageWorld(scripts, this.settings),
    });
    void this.renewBridge(devtools);
  }

  /** A load brings the bridge script as it is on the disk, and the environment as it is now. */
  async renewBridge(devtools: Sender = this.#page.devtools): Promise<void> {
    const { preload } = this.#page.preferences;
    // A crashed page takes nothing before it has been reloaded.
    if (preload === undefined || !this.#scripts || this.#page.isCrashed) return;
    const source = this.#readBridge(preload, this.#scripts);
    const former = this.#bridge;
    // After a failed read the former script stays registered, and an unchanged one costs no
    // command.
    if (source === undefined || source === former?.source) return;

    const added = devtools.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: BRIDGE_WORLD });
    const identifier = added.then(
      (result) => result.identifier,
      () => "",
    );
    // Set before the first await, so that overlapping calls see the newest script. If B replaces A
    // and C follows at once, the second call compares with B, waits for B's identifier and removes
    // B.
    this.#bridge = { source, identifier };
    if (former) {
      devtools.tell("Page.removeScriptToEvaluateOnNewDocument", { identifier: await former.identifier });
    }
    await identifier;
  }

  #readBridge(preload: string, scripts: WorldScripts): string | undefined {
    const { contents, preferences } = this.#page;
    try {
      return composeBridgeWorld(scripts, this.settings, { ...preferences, preload });
    } catch (error) {
      // Composing the script can throw; the page's contents hear of it and the load goes on.
      emitSafely(contents, "preload-error", createEvent(), preload, error);
      return undefined;
    }
  }

  #follow(devtools: DevtoolsSession): void {
    // Read once, so the page must have set these three before it calls `install`.
    const { frames, channels, reports } = this.#page;
    devtools.on("Runtime.executionContextCreated", ({ context }) => {
      const { id, world, frameId } = frames.addContext(context);
      const frame = frames.find(frameId);
      if (frame && world === "bridge") channels.open(frame, id);
    });
    devtools.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
      frames.removeContext(executionContextId),
    );
    devtools.on("Runtime.executionContextsCleared", () => frames.removeAllContexts());
    devtools.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      // A call from a context that belongs to no known frame is dropped.
      const frame = frames.frameOfContext(executionContextId);
      if (frame && name === this.settings.send) channels.receive(frame, payload);
      if (frame && name === this.settings.report) reports.receive(frame, payload);
    });
  }
}

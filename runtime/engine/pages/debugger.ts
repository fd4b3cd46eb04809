/*
 * Forwards the application's DevTools commands to a page while a flag on that page says that a
 * debugger is attached.
 */
import { emitterWith, unbuilt } from "../../shell/unbuilt.ts";
import type { Command } from "../browser/connection.ts";
import type { Page } from "./chromiumPage.ts";

/** Implements `webContents.debugger` on the DevTools session that the stand-in itself uses for the page. */
export class Debugger extends emitterWith(unbuilt("debugger", [])) {
  readonly #page: Page;

  constructor(page: Page) {
    super();
    this.#page = page;
  }

  attach(): void {
    if (this.#page.hasDebugger) throw new Error("Debugger is already attached to the target");
    // Attaching opens no connection. The heartbeat reads the same flag and reports no hang while
    // it is set.
    this.#page.hasDebugger = true;
  }

  detach(): void {
    this.#page.hasDebugger = false;
  }

  isAttached(): boolean {
    return this.#page.hasDebugger;
  }

  sendCommand(method: string, parameters: object = {}): Promise<unknown> {
    // Rejects instead of throwing, unlike `attach`, so callers handle this like a failed command.
    if (!this.#page.hasDebugger) return Promise.reject(new Error("No target available"));
    if (method === "Emulation.setEmulatedMedia") return this.#page.appearance.emulateMedia(parameters);
    return this.#page.devtools.send(method as Command, parameters as never);
  }
}

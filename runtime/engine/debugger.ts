/*
 * Lets the application send DevTools commands to a page over the session that the page already
 * has. Attaching and detaching only switch a flag, which must be on for a command to go out; the
 * session itself stays open.
 */
import { emitterWith, unbuilt } from "../shell/unbuilt.ts";
import type { Page } from "./chromiumPage.ts";
import type { Command } from "./connection.ts";

/** Implements `webContents.debugger` on the DevTools session that the stand-in itself uses for the page. */
export class Debugger extends emitterWith(unbuilt("debugger", [])) {
  readonly #page: Page;
  #attached = false;

  constructor(page: Page) {
    super();
    this.#page = page;
  }

  attach(): void {
    if (this.#attached) throw new Error("Debugger is already attached to the target");
    this.#attached = true;
  }

  detach(): void {
    this.#attached = false;
  }

  isAttached(): boolean {
    return this.#attached;
  }

  sendCommand(method: string, parameters: object = {}): Promise<unknown> {
    // Rejects instead of throwing, so callers handle this like a failed command.
    if (!this.#attached) return Promise.reject(new Error("No target available"));
    if (method === "Emulation.setEmulatedMedia") return this.#page.appearance.emulateMedia(parameters);
    return this.#page.devtools.send(method as Command, parameters as never);
  }
}

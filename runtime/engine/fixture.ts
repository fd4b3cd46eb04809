/*
 * Gives tests a page whose host is a plain object they can read and change, and a loopback server
 * whose answers they choose. The host's flags feed back into the page: `takeFocus` sets `focused`,
 * and `isFocused` returns it at the next question. `recordEvents` and `waitFor` hear nothing that
 * was emitted before they were called, so they belong before the step that triggers the event.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { WebPreferences } from "electron";
import type { PageHost } from "./pages/pageHost.ts";
import { createWebContents, type WebContents } from "./pages/webContents.ts";

/** Shared by the engine tests: pages with a controllable host, and a small HTTP server. */

setFlagsFromString("--expose-gc");
/**
 * V8 installs `gc` while it creates a context, so the present one lacks it even with the flag set.
 * The flag must come first, then the new context.
 */
export const collectGarbage: () => void = runInNewContext("gc");

export interface TestHost extends PageHost {
  shown: boolean;
  focused: boolean;
  closeRequests: number;
}

export function createHost(): TestHost {
  return {
    shown: true,
    focused: true,
    closeRequests: 0,
    getScreenBounds: () => ({ x: 0, y: 0, width: 600, height: 400 }),
    isShown() {
      return this.shown;
    },
    isFocused() {
      return this.focused;
    },
    focusWithinWindow() {},
    takeFocus() {
      this.focused = true;
    },
    requestFocus() {
      this.focused = true;
    },
    closeRequestedByPage() {
      this.closeRequests += 1;
    },
    boundsRequestedByPage() {},
  };
}

/**
 * The default host is made anew for each call. A test that wants to change or inspect the host
 * passes its own.
 */
export function openPage(webPreferences: WebPreferences = {}, host = createHost()): WebContents {
  return createWebContents({ webPreferences, host });
}

/** Returns an array that records the named events in the order they are emitted. */
export function recordEvents(contents: WebContents, names: readonly string[]): string[] {
  const events: string[] = [];
  for (const name of names) contents.on(name, () => events.push(name));
  return events;
}

export function waitFor(contents: WebContents, name: string): Promise<unknown[]> {
  return new Promise((resolve) => contents.once(name, (...parameters: unknown[]) => resolve(parameters)));
}

type Answer = string | ((request: IncomingMessage, response: ServerResponse) => void);

export interface TestServer {
  readonly origin: string;
  readonly requests: string[];
  close(): void;
}

/** Starts an HTTP server. Each path maps to an HTML string or a request handler. */
export async function serve(answers: Readonly<Record<string, Answer>>): Promise<TestServer> {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    requests.push(`${request.method} ${request.url}`);
    // The lookup drops the query, but `requests` keeps it: `/a?x=1` is recorded as `GET /a?x=1`
    // and answered by `/a`.
    const answer = answers[request.url!.split("?")[0]!];
    if (typeof answer === "function") return answer(request, response);
    // Compared with undefined, so an empty string is still a page with status 200.
    response.writeHead(answer === undefined ? 404 : 200, { "content-type": "text/html" });
    response.end(answer ?? "nothing here");
  });
  // Port 0 lets the system choose a free one, which is known once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  return {
    origin: `http://127.0.0.1:${port}`,
    requests,
    close() {
      // `server.close()` alone would wait for responses that are still open.
      server.closeAllConnections();
      server.close();
    },
  };
}

export function redirectTo(location: string): Answer {
  return (_request, response) => response.writeHead(302, { location }).end();
}

/** Writes a bridge script to a temporary folder that is deleted on exit, and returns its path. */
export function writeBridge(code: string): string {
  bridgeFolder ??= createBridgeFolder();
  bridgeCount += 1;
  const path = join(bridgeFolder, `${bridgeCount}.js`);
  writeFileSync(path, code);
  return path;
}

/**
 * Made for the first bridge and shared by later ones; the count keeps their names apart: `1.js`,
 * `2.js`.
 */
let bridgeFolder: string | undefined;
let bridgeCount = 0;

function createBridgeFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-bridge-"));
  // Handlers of 'exit' must finish synchronously, hence `rmSync`.
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

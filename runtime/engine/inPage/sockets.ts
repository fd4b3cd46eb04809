import { ask } from "./syncRequest.ts";

/** The `Fetch` domain cannot pause WebSockets, so the constructor asks the main process first. */
export function guardSockets(): void {
  const OwnSocket = globalThis.WebSocket;
  globalThis.WebSocket = class extends OwnSocket {
    constructor(url: string | URL, protocols?: string | string[]) {
      const address = new URL(url, document.baseURI);
      address.protocol = address.protocol.replace("http", "ws");
      const allowed = ask<boolean>({ type: "socket", url: address.href });
      // Chromium refuses to connect to port 1, so the socket fails like a blocked one.
      super(allowed ? address : "ws://127.0.0.1:1/", protocols);
      if (!allowed) Object.defineProperty(this, "url", { value: address.href });
    }
  };
}

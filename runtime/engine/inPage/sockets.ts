import { ask } from "./syncRequest.ts";

/** DevTools cannot hold a socket back as it does requests, so the page asks before it opens one. */
export function guardSockets(): void {
  const OwnSocket = globalThis.WebSocket;
  globalThis.WebSocket = class extends OwnSocket {
    constructor(url: string | URL, protocols?: string | string[]) {
      const address = new URL(url, document.baseURI);
      address.protocol = address.protocol.replace("http", "ws");
      const allowed = ask<boolean>({ type: "socket", url: address.href });
      // Nobody answers on this port, and no browser tries it: the socket fails as a blocked one does.
      super(allowed ? address : "ws://127.0.0.1:1/", protocols);
      if (!allowed) Object.defineProperty(this, "url", { value: address.href });
    }
  };
}

import { createServer } from "node:http";
import { AUTH_ROOTS } from "./environments.ts";
import { createListener, listen, sendResponse, toRequest } from "./httpMessages.ts";
import type { Router } from "./sites.ts";

export interface PlainPages {
  /** The plain-http origin for each auth root. */
  readonly origins: Readonly<Record<string, string>>;
  stop(): void;
}

/**
 * Serves the authorities' pages over plain http. A developer's own browser can neither resolve the service's
 * hosts nor trust its certificate.
 */
export async function servePlainPages(route: Router): Promise<PlainPages> {
  const origins: Record<string, string> = {};
  const servers = await Promise.all(
    AUTH_ROOTS.map(async (root) => {
      const server = createServer(
        createListener("http", async (received, response) => {
          // A foreign host name that resolves to this machine must not reach the pages.
          if (new URL(received.url).origin !== origins[root]) return void response.writeHead(421).end();
          await sendResponse(await route(toRequest(received), { root, authority: root }), response);
        }),
      );
      origins[root] = `http://127.0.0.1:${await listen(server)}`;
      return server;
    }),
  );
  return {
    origins,
    stop() {
      for (const server of servers) server.close().closeAllConnections();
    },
  };
}

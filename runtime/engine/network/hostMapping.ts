import { Agent as HttpAgent } from "node:http";
import type { RequestOptions } from "node:https";
import { Agent as HttpsAgent } from "node:https";
import { runSettings } from "../../settings.ts";

interface Destination {
  readonly hostname: string;
  readonly port: string;
}

/** Looks `host` up in the run's host mapping. Chromium gets the same rules in `--host-resolver-rules`. */
function findDestination(host: string): Destination | undefined {
  const { hosts } = runSettings().network;
  for (const [pattern, address] of Object.entries(hosts)) {
    const matches = pattern.startsWith("*.") ? host.endsWith(pattern.slice(1)) : host === pattern;
    if (!matches) continue;
    const split = address.lastIndexOf(":");
    return { hostname: address.slice(0, split), port: address.slice(split + 1) };
  }
  return undefined;
}

/** The keep-alive agents for one session's main-process requests. */
export class Connections {
  #plain = new HttpAgent({ keepAlive: true });
  #secure = new HttpsAgent({ keepAlive: true });

  /** Returns request options that connect to the mapped address but verify TLS for the URL's host name. */
  route({ protocol, hostname, port }: URL): RequestOptions {
    const destination = findDestination(hostname);
    const { certificate } = runSettings().network;
    return {
      agent: protocol === "https:" ? this.#secure : this.#plain,
      hostname: destination?.hostname ?? hostname,
      port: destination?.port ?? port,
      servername: /^[\d.:[\]]+$/.test(hostname) ? "" : hostname,
      ca: destination && certificate ? certificate : undefined,
    };
  }

  close(): void {
    this.#plain.destroy();
    this.#secure.destroy();
    this.#plain = new HttpAgent({ keepAlive: true });
    this.#secure = new HttpsAgent({ keepAlive: true });
  }
}

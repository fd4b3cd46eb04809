import { Agent as HttpAgent } from "node:http";
import type { RequestOptions } from "node:https";
import { Agent as HttpsAgent } from "node:https";
import { runSettings } from "../settings.ts";

interface Destination {
  readonly hostname: string;
  readonly port: string;
}

/** Where a host really answers in this run; the browser has the same rules on its command line. */
export function findDestination(host: string): Destination | undefined {
  const { hosts } = runSettings().network;
  for (const [pattern, address] of Object.entries(hosts)) {
    const matches = pattern.startsWith("*.") ? host.endsWith(pattern.slice(1)) : host === pattern;
    if (!matches) continue;
    const split = address.lastIndexOf(":");
    return { hostname: address.slice(0, split), port: address.slice(split + 1) };
  }
  return undefined;
}

/** Connections of one session in the main process. */
export class Connections {
  #plain = new HttpAgent({ keepAlive: true });
  #secure = new HttpsAgent({ keepAlive: true });

  /** How to reach a URL: by its own name and certificate, wherever the host answers. */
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

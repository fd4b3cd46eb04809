import type { ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";

/** A failure or delay that the service simulates for a request. */
export type Fault =
  | { readonly kind: "delay"; readonly milliseconds: number }
  | { readonly kind: "respond"; readonly status: number; readonly body?: string }
  | { readonly kind: "redirect"; readonly to: string }
  /** Sends a Content-Length, then closes the connection partway through the body. */
  | { readonly kind: "truncate" }
  | { readonly kind: "reset" }
  | { readonly kind: "hang" };

export interface FaultTarget {
  readonly host: string;
  /** Path prefix. Matches every path if omitted. */
  readonly path?: string;
}

export interface Faults {
  /** Adds a fault and returns a function that removes it. If several match a request, the newest wins. */
  add(target: FaultTarget, fault: Fault): () => void;
  /** Applies the fault that matches the URL, if any. Resolves to true if the fault handled the request. */
  apply(url: URL, response: ServerResponse, connection: Socket | undefined): Promise<boolean>;
}

export function createFaults(): Faults {
  const faults = new Map<FaultTarget, Fault>();

  const findFault = ({ hostname, pathname }: URL) =>
    [...faults].findLast(([{ host, path = "/" }]) => host === hostname && pathname.startsWith(path))?.[1];

  return {
    add(target, fault) {
      const key = { ...target };
      faults.set(key, fault);
      return () => faults.delete(key);
    },

    async apply(url, response, connection) {
      const fault = findFault(url);
      switch (fault?.kind) {
        case undefined:
          return false;
        case "delay":
          await wait(fault.milliseconds, undefined, { ref: false });
          return false;
        case "respond":
          response
            .writeHead(fault.status, { "content-type": "text/html; charset=utf-8" })
            .end(fault.body ?? "");
          return true;
        case "redirect":
          response.writeHead(302, { location: fault.to }).end();
          return true;
        case "truncate":
          response.writeHead(200, { "content-type": "text/html; charset=utf-8", "content-length": "4096" });
          response.write("<!doctype html><title>Half", () => response.destroy());
          return true;
        case "reset":
          connection?.resetAndDestroy();
          return true;
        case "hang":
          return true;
      }
    },
  };
}

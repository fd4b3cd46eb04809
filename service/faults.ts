import type { ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";

/** What the service does instead of answering as it should. */
export type Fault =
  | { readonly does: "answer late"; readonly milliseconds: number }
  | { readonly does: "answer wrongly"; readonly status: number; readonly body?: string }
  | { readonly does: "redirect"; readonly to: string }
  /** Promises a body and closes the connection in the middle of it. */
  | { readonly does: "break off" }
  | { readonly does: "reset the connection" }
  | { readonly does: "never answer" };

export interface FaultyPlace {
  readonly host: string;
  /** The beginning of the path; every path when absent. */
  readonly path?: string;
}

export interface Faults {
  /** The latest fault of a place counts. Returns its undo. */
  add(place: FaultyPlace, fault: Fault): () => void;
  /** Does what the place's fault asks for; true when the request needs no other answer. */
  strike(url: URL, response: ServerResponse, connection: Socket | undefined): Promise<boolean>;
}

export function createFaults(): Faults {
  const faults = new Map<FaultyPlace, Fault>();

  const findFault = ({ hostname, pathname }: URL) =>
    [...faults].findLast(([{ host, path = "/" }]) => host === hostname && pathname.startsWith(path))?.[1];

  return {
    add(place, fault) {
      const key = { ...place };
      faults.set(key, fault);
      return () => faults.delete(key);
    },

    async strike(url, response, connection) {
      const fault = findFault(url);
      switch (fault?.does) {
        case undefined:
          return false;
        case "answer late":
          await wait(fault.milliseconds, undefined, { ref: false });
          return false;
        case "answer wrongly":
          response
            .writeHead(fault.status, { "content-type": "text/html; charset=utf-8" })
            .end(fault.body ?? "");
          return true;
        case "redirect":
          response.writeHead(302, { location: fault.to }).end();
          return true;
        case "break off":
          response.writeHead(200, { "content-type": "text/html; charset=utf-8", "content-length": "4096" });
          response.write("<!doctype html><title>Half", () => response.destroy());
          return true;
        case "reset the connection":
          connection?.resetAndDestroy();
          return true;
        case "never answer":
          return true;
      }
    },
  };
}

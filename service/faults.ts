import type { ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { createFailure } from "./authority/refusal.ts";

/** A failure or delay that the service simulates for a request. */
export type Fault =
  | { readonly kind: "delay"; readonly milliseconds: number }
  /** Answers with a web page. */
  | { readonly kind: "respond"; readonly status: number; readonly body?: string }
  /** Answers with an error in the API's own format, such as a 429 or a 503. */
  | {
      readonly kind: "refuse";
      readonly status: number;
      readonly key?: string;
      readonly retryAfterSeconds?: number;
    }
  | { readonly kind: "redirect"; readonly to: string }
  /** Sends a Content-Length, then closes the connection partway through the body. */
  | { readonly kind: "truncate" }
  | { readonly kind: "reset" }
  /** Never answers. */
  | { readonly kind: "hang" }
  /** Holds the request until the fault is removed. With `afterActing`, holds only its answer. */
  | { readonly kind: "stall"; readonly afterActing?: boolean }
  /** Carries the request out, then resets the connection. */
  | { readonly kind: "lose-answer" }
  /** Carries the request out, and pads the answer with white space to more than 2 MiB. */
  | { readonly kind: "oversized" };

export interface FaultTarget {
  /** Matches every host if omitted. */
  readonly host?: string;
  /** Path prefix. Matches every path if omitted. */
  readonly path?: string;
  /** How many requests the fault applies to. Unlimited if omitted. */
  readonly times?: number;
}

interface Exchange {
  readonly url: URL;
  readonly response: ServerResponse;
  readonly connection: Socket | undefined;
  /** Carries the request out. Resolves to undefined once a WebSocket is open. */
  act(): Promise<Response | undefined>;
}

export interface Faults {
  /** Adds a fault and returns a function that removes it. If several match a request, the newest wins. */
  add(target: FaultTarget, fault: Fault): () => void;
  /** Runs a request under the fault that matches it, if any. Resolves to the response that is left to send. */
  apply(exchange: Exchange): Promise<Response | undefined>;
}

interface ActiveFault extends FaultTarget {
  readonly fault: Fault;
  readonly removal: Promise<void>;
  times: number;
}

const OVERSIZED_BYTES = 2 * 1024 * 1024 + 1;

async function applyFault({ fault, removal }: ActiveFault, { response, connection, act }: Exchange) {
  switch (fault.kind) {
    case "delay":
      await wait(fault.milliseconds, undefined, { ref: false });
      return act();
    case "respond":
      response.writeHead(fault.status, { "content-type": "text/html; charset=utf-8" }).end(fault.body ?? "");
      return undefined;
    case "refuse": {
      const { status, key = "SERVICE_UNAVAILABLE", retryAfterSeconds } = fault;
      const failure = createFailure({ status, key, message: "The service cannot do this right now" });
      if (retryAfterSeconds !== undefined) failure.headers.set("retry-after", String(retryAfterSeconds));
      return failure;
    }
    case "redirect":
      return new Response(null, { status: 302, headers: { location: fault.to } });
    case "truncate":
      response.writeHead(200, { "content-type": "text/html; charset=utf-8", "content-length": "4096" });
      response.write("<!doctype html><title>Half", () => response.destroy());
      return undefined;
    case "reset":
    case "lose-answer":
      if (fault.kind === "lose-answer") await act();
      connection?.resetAndDestroy();
      return undefined;
    case "hang":
      return undefined;
    case "stall": {
      if (!fault.afterActing) {
        await removal;
        return act();
      }
      const answer = await act();
      await removal;
      return answer;
    }
    case "oversized": {
      const answer = await act();
      return answer && new Response((await answer.text()).padEnd(OVERSIZED_BYTES), answer);
    }
  }
}

export function createFaults(): Faults {
  const faults = new Set<ActiveFault>();

  const findFault = ({ hostname, pathname }: URL) =>
    [...faults].findLast(
      ({ host = hostname, path = "/", times }) => host === hostname && pathname.startsWith(path) && times > 0,
    );

  return {
    add(target, fault) {
      const { promise: removal, resolve } = Promise.withResolvers<void>();
      const active = { ...target, times: target.times ?? Number.POSITIVE_INFINITY, fault, removal };
      faults.add(active);
      return () => {
        faults.delete(active);
        resolve();
      };
    },

    apply(exchange) {
      const active = findFault(exchange.url);
      if (!active) return exchange.act();
      active.times -= 1;
      return applyFault(active, exchange);
    },
  };
}

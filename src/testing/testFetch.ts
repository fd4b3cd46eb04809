import type { PalvixFetch } from "../palvix/api/apiRequest.ts";

/* Support for tests of code that talks to the service. */

export interface SentRequest {
  readonly url: string;
  readonly init: RequestInit;
  readonly headers: Record<string, string>;
  /** The parsed JSON body, or an empty object. */
  readonly body: Record<string, string>;
}

/** Returns an HTTP client that records its requests and lets `answer` respond to them. */
export function createTestFetch(
  answer: (request: SentRequest, index: number) => Response | Promise<Response>,
) {
  const requests: SentRequest[] = [];
  const fetchImpl: PalvixFetch = async (input, init = {}) => {
    const headers = Object.fromEntries(new Headers(init.headers));
    const request = { url: String(input), init, headers, body: JSON.parse(String(init.body ?? "{}")) };
    return answer(request, requests.push(request) - 1);
  };
  return { fetchImpl, requests };
}

export function refusal(status: number, key?: string): Response {
  return Response.json({ errors: key ? [{ key }] : [] }, { status });
}

/** Never answers, and rejects when the request is aborted. */
export function hang({ init: { signal } }: SentRequest): Promise<never> {
  return new Promise((_resolve, reject) => signal?.addEventListener("abort", () => reject(signal.reason)));
}

/** Lets all promise chains and body reads run that do not wait for a timer or a socket. */
export function flush(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}

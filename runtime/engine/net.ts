import { unbuilt, unbuiltValues } from "../shell/unbuilt.ts";
import { isOnline } from "./netState.ts";
import { session } from "./session.ts";
import type { FetchInit } from "./sessionFetch.ts";

const built = {
  fetch(input: string | Request, init?: FetchInit): Promise<Response> {
    return session.defaultSession.fetch(input, init);
  },
  isOnline,
  get online(): boolean {
    return isOnline();
  },
};

export const net = Object.defineProperties(
  { ...unbuilt("net", ["request", "resolveHost"]) },
  {
    ...Object.getOwnPropertyDescriptors(unbuiltValues("net", ["WebSocket"])),
    ...Object.getOwnPropertyDescriptors(built),
  },
) as typeof built & Record<"request" | "resolveHost", never>;

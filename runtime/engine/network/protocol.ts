/*
 * Puts Electron's app-wide protocol API on top of two separate stores. Handler calls go to the
 * default session's own table, while scheme privileges go to one map that the URL translation
 * reads for all sessions. The names in `NOT_BUILT` are spread in from the `unbuilt` helper.
 */
import type { CustomScheme } from "electron";
import { unbuilt } from "../../shell/unbuilt.ts";
import { session } from "../session/session.ts";
import type { ProtocolHandler } from "./protocolHandlers.ts";
import { registerPrivilegedSchemes } from "./schemes.ts";

const NOT_BUILT = [
  "getSource",
  "interceptBufferProtocol",
  "interceptFileProtocol",
  "interceptHttpProtocol",
  "interceptStreamProtocol",
  "interceptStringProtocol",
  "isProtocolIntercepted",
  "isProtocolRegistered",
  "registerBufferProtocol",
  "registerFileProtocol",
  "registerHttpProtocol",
  "registerSource",
  "registerStreamProtocol",
  "registerStringProtocol",
  "uninterceptProtocol",
  "unregisterProtocol",
] as const;

/** Electron's `protocol` module: the default session's handlers and the app-wide scheme registration. */
export const protocol = {
  ...unbuilt("protocol", NOT_BUILT),
  registerSchemesAsPrivileged(schemes: CustomScheme[]): void {
    registerPrivilegedSchemes(schemes);
  },
  // Reads the default session at call time, not at import. A scheme that already has a handler
  // makes this throw, so replacing one takes `unhandle` first.
  handle(scheme: string, handler: ProtocolHandler): void {
    session.defaultSession.protocol.handle(scheme, handler);
  },
  unhandle(scheme: string): void {
    session.defaultSession.protocol.unhandle(scheme);
  },
  isProtocolHandled(scheme: string): boolean {
    return session.defaultSession.protocol.isProtocolHandled(scheme);
  },
};

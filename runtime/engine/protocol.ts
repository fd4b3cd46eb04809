/*
 * Offers protocol handling at module level by passing handler calls to the default session and
 * scheme privileges to the application-wide table.
 */
import type { CustomScheme } from "electron";
import type { ProtocolHandler } from "./protocolHandlers.ts";
import { registerPrivilegedSchemes } from "./schemes.ts";
import { session } from "./session.ts";

/** The module: the default session's handlers, and the schemes of the whole application. */
export const protocol = {
  registerSchemesAsPrivileged(schemes: CustomScheme[]): void {
    registerPrivilegedSchemes(schemes);
  },
  handle(scheme: string, handler: ProtocolHandler): void {
    // The default session is looked up within each call, so importing this module does not touch
    // it yet.
    session.defaultSession.protocol.handle(scheme, handler);
  },
  unhandle(scheme: string): void {
    session.defaultSession.protocol.unhandle(scheme);
  },
  isProtocolHandled(scheme: string): boolean {
    return session.defaultSession.protocol.isProtocolHandled(scheme);
  },
};

import { shell } from "electron";
import { HARD_DENIED_EXTERNAL_PROTOCOLS } from "../../ipc/schemas.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { externalProtocolsAtom, setExternalProtocols } from "./workspaceSettings.shared.ts";

/** Schemes are as the URL parser gives them: lower case, with their colon. */
export function setExternalProtocolPermission(protocol: string, allowed: boolean): void {
  setExternalProtocols({ ...desktopStore.get(externalProtocolsAtom), [protocol]: allowed });
}

export function isHardDeniedExternalProtocol(protocol: string): boolean {
  return HARD_DENIED_EXTERNAL_PROTOCOLS.includes(protocol.toLowerCase());
}

/** Windows's own schemes start parts of the system: for them the user is asked every time. */
export function canRememberExternalProtocolApproval(protocol: string): boolean {
  return !isHardDeniedExternalProtocol(protocol) && !/^(?:ms|microsoft)-/i.test(protocol);
}

/** Opens the URL with whatever the operating system has for it. Completes once that was accepted. */
export async function openExternal(rawUrl: string): Promise<void> {
  const url = new URL(rawUrl);
  if (isHardDeniedExternalProtocol(url.protocol)) {
    throw new Error(`Blocked unsafe external URL protocol: ${url.protocol}`);
  }
  await shell.openExternal(url.href);
}

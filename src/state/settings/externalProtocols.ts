import { shell } from "electron";
import { HARD_DENIED_EXTERNAL_PROTOCOLS } from "../../ipc/schemas.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { externalProtocolsAtom, setExternalProtocols } from "./workspaceSettings.shared.ts";

/** `protocol` has the format of `URL.protocol`: lower case, with the trailing colon. */
export function setExternalProtocolPermission(protocol: string, allowed: boolean): void {
  setExternalProtocols({ ...desktopStore.get(externalProtocolsAtom), [protocol]: allowed });
}

export function isHardDeniedExternalProtocol(protocol: string): boolean {
  return HARD_DENIED_EXTERNAL_PROTOCOLS.includes(protocol.toLowerCase());
}

/** The `ms-` and `microsoft-` schemes launch Windows components, so the user is asked every time. */
export function canRememberExternalProtocolApproval(protocol: string): boolean {
  return !isHardDeniedExternalProtocol(protocol) && !/^(?:ms|microsoft)-/i.test(protocol);
}

/** Opens the URL in the OS's default handler. Resolves once the OS has accepted the request. */
export async function openExternal(rawUrl: string): Promise<void> {
  const url = new URL(rawUrl);
  if (isHardDeniedExternalProtocol(url.protocol)) {
    throw new Error(`Blocked unsafe external URL protocol: ${url.protocol}`);
  }
  await shell.openExternal(url.href);
}

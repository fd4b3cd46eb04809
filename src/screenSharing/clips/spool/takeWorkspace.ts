import type { WebContents } from "electron";
import type { Server } from "../../../servers/server.shared.ts";
import { findServerById } from "../../../servers/serverIdentity.shared.ts";
import { getState } from "../../../store/store.shared.ts";
import {
  getServerReferenceByWebContentsId,
  getServerUrlByWebContentsId,
} from "../../../workspaceContents/workspaceContents.ts";
import type { TakeHeader } from "./takeHeader.ts";

/** The workspace that a clip belongs to. Two accounts can be members of it, and only one has recorded the clip. */
export type TakeWorkspace = Pick<TakeHeader, "serverUrl" | "accountUserHash">;

export function getTakeWorkspace({ id }: WebContents): TakeWorkspace | undefined {
  const serverUrl = getServerUrlByWebContentsId(id);
  const server = findServerById(getState().servers, getServerReferenceByWebContentsId(id) ?? "");
  return serverUrl ? { serverUrl, accountUserHash: server?.accountUserHash } : undefined;
}

export function isTakeOf(header: TakeHeader, { serverUrl, accountUserHash }: TakeWorkspace): boolean {
  const isOfAccount = !header.accountUserHash || header.accountUserHash === accountUserHash;
  return header.serverUrl === serverUrl && isOfAccount;
}

/** Returns undefined if the user has signed out of the clip's workspace. */
export function findServerOfTake(header: TakeHeader): Server | undefined {
  return getState().servers.find(({ url: serverUrl, accountUserHash }) =>
    isTakeOf(header, { serverUrl, accountUserHash }),
  );
}

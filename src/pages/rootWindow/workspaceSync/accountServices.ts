import { createContext, use } from "react";
import { createLoginCompletion } from "../signIn/loginCompletion.ts";
import { createWorkspaceSync, type WorkspaceSync } from "./workspaceSync.ts";

function createAccountServices() {
  const sync = createWorkspaceSync();
  return { sync, completeLogin: createLoginCompletion(sync.syncWorkspaces) };
}

/** One instance for the whole page, because the services keep concurrent callers from repeating work. */
const AccountServices = createContext(createAccountServices());

export function useWorkspaceSync(): WorkspaceSync {
  return use(AccountServices).sync;
}

export function useLoginCompletion() {
  const { completeLogin } = use(AccountServices);
  return { completeLogin };
}

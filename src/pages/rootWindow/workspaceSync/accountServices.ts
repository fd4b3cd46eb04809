import { createLoginCompletion } from "../signIn/loginCompletion.ts";
import { createWorkspaceSync } from "./workspaceSync.ts";

/* One instance of each for the whole page, because they keep concurrent callers from repeating work. */

export const workspaceSync = createWorkspaceSync();
export const completeLogin = createLoginCompletion(workspaceSync.syncWorkspaces);

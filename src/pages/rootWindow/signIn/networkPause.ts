import { invokeMain } from "../../kit/invokeMain.ts";

const CHANNEL = "palvix/set-workspace-auth-network-suspended";

/**
 * Blocks the partitions' requests until `owner` resumes them. An empty list still ties the sign-in to this
 * page, so that the main process cancels it if the page goes away.
 */
export async function pauseWorkspaceNetwork(owner: string, partitions: string[]): Promise<void> {
  const { success } = await invokeMain(CHANNEL, { owner, partitions, suspended: true });
  if (!success) throw new Error("Zorbel could not safely pause existing workspace sessions.");
}

/** Has no effect if another owner holds the pause. Resolves to false if the main process refused. */
export async function resumeWorkspaceNetwork(owner: string): Promise<boolean> {
  return (await invokeMain(CHANNEL, { owner, partitions: [], suspended: false })).success;
}

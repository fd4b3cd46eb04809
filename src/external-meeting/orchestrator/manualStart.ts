import type { WorkspaceIdentity } from "../api/workspaceIdentity.ts";
import type { DetectedMeeting } from "../detection/detectedMeeting.ts";
import type { StartMode } from "./take/take.ts";

export interface ManualStartOptions {
  /** Without it, the application that uses the microphone decides. */
  readonly meeting?: DetectedMeeting | undefined;
  /** Without it, the take runs in the workspace that the user is in. */
  readonly workspaceIdentity?: WorkspaceIdentity | undefined;
  readonly startMode?: StartMode;
  readonly revealWindow?: boolean;
}

/** Starts a take for a user who asked for it. Resolves once it is streaming, or has failed. */
export type ManualStart = (options?: ManualStartOptions) => Promise<void>;

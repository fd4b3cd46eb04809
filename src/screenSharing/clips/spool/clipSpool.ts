import type { Undo } from "../../../lang/undo.shared.ts";

export type ClipSpool = ReturnType<typeof createClipSpool>;

/**
 * Keeps the video of a clip that is being recorded on disk, so that it outlives its page and the application.
 */
export function createClipSpool() {
  return {
    /** Registers the channels on which hosted pages send, release and take back clips. */
    setUp: (): Undo => () => {},

    /** Offers the clips that a crash left behind, after the offers that are already waiting. */
    offerRecovery: async (): Promise<void> => {},

    /** True while a clip exists only in its page's memory, so that quitting would lose it. */
    hasUnspooledTake: (): boolean => false,
  };
}

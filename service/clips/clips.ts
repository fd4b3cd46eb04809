/** A clip that a member has recorded and uploaded. */
export interface Clip {
  /** Chosen by the recorder. Uploading a clip again replaces it. */
  readonly id: string;
  /** The workspace's label. */
  readonly workspace: string;
  readonly by: string;
  readonly recordedAt: string;
  readonly durationMs: number;
  /** A `ClipSource` of the recorder, such as "screen_camera". */
  readonly source: string;
  readonly mimeType: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

const MAX_TOTAL_BYTES = 512 * 1024 * 1024;

/** Keeps clips in memory only, and forgets the oldest ones when they become too large together. */
export class Clips {
  #clips: readonly Clip[] = [];

  put(clip: Clip): void {
    let room = MAX_TOTAL_BYTES;
    this.#clips = [clip, ...this.#clips.filter(({ id }) => id !== clip.id)].filter(({ bytes }) => {
      room -= bytes.length;
      return room >= 0;
    });
  }

  /** Returns a workspace's clips, the newest first. */
  list(workspace: string): readonly Clip[] {
    return this.#clips.filter((clip) => clip.workspace === workspace);
  }
}

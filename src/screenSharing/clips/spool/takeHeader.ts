import * as z from "zod/mini";
import { clipSpoolMeta, clipSpoolTakeId } from "../../../ipc/contracts/captureContracts.shared.ts";
import { nonNegativeInteger, once, strictRecord } from "../../../ipc/schemas.shared.ts";
import { MS_PER_DAY } from "../../../lang/time.shared.ts";

/** Describes a clip on disk. Stored beside its video. */
export const spoolHeaderSchema = once(() =>
  strictRecord({
    version: z.literal(1),
    takeId: clipSpoolTakeId(),
    /** The workspace whose page records the clip, and to which a recovered clip is handed. */
    serverUrl: z.string(),
    /** Missing in the headers of earlier versions. */
    accountUserHash: z.optional(z.string()),
    ...clipSpoolMeta(),
    chunkCount: nonNegativeInteger(),
    byteLength: nonNegativeInteger(),
    /** When the last chunk was appended, in ms since the epoch. */
    updatedAt: z.number(),
  }),
);

export type TakeHeader = z.output<ReturnType<typeof spoolHeaderSchema>>;

const MAX_RECOVERED_DURATION_MS = MS_PER_DAY;

/** Corrects a header that was last written before the end of its video. */
export function matchHeaderToVideo(header: TakeHeader, videoSize: number): TakeHeader {
  const { byteLength, durationMs } = header;
  if (videoSize <= byteLength || byteLength === 0) return { ...header, byteLength: videoSize };
  const estimatedMs = Math.round((durationMs * videoSize) / byteLength);
  return {
    ...header,
    byteLength: videoSize,
    durationMs: Math.min(MAX_RECOVERED_DURATION_MS, estimatedMs),
  };
}

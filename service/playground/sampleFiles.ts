/*
 * Supplies sample downloads by name: a small report, a slow file and one that breaks off. The slow
 * ones stream zero bytes in chunks with a pause after each.
 */
import { setTimeout as wait } from "node:timers/promises";

export const REPORT_CSV = "month,visits\nMarch,1204\nApril,1876\n";

const CHUNK_BYTES = 64 * 1024;
const CHUNK_INTERVAL_MS = 100;
/**
 * 40 chunks of 64 KiB make 2,621,440 bytes, sent over about four seconds.
 */
const CHUNKS = 40;
const CHUNKS_BEFORE_BREAK = 3;

export function createAttachment(name: string, body: string | ReadableStream, headers = {}): Response {
  return new Response(body, {
    headers: {
      "content-type": "application/octet-stream",
      "content-disposition": `attachment; filename="${name}"`,
      ...headers,
    },
  });
}

function createSlowFile(name: string, breakAfter = Number.POSITIVE_INFINITY): Response {
  async function* chunks() {
    for (let sent = 0; sent < CHUNKS; sent += 1) {
      // With a break after 3, the chunks 0, 1 and 2 go out, 196,608 bytes, and the stream then
      // fails.
      if (sent === breakAfter) throw new Error("The connection broke off");
      yield new Uint8Array(CHUNK_BYTES);
      // Without ref, a pending pause does not keep the process running.
      await wait(CHUNK_INTERVAL_MS, undefined, { ref: false });
    }
  }
  // The length announces the full size even for the file that breaks, so the browser can tell that
  // the download is incomplete.
  return createAttachment(name, ReadableStream.from(chunks()), {
    "content-length": `${CHUNKS * CHUNK_BYTES}`,
  });
}

export function createSampleFiles(): (name: string) => Response | undefined {
  let isBrokenFileGone = false;
  return (name) => {
    if (name === "report.csv") return createAttachment(name, REPORT_CSV);
    if (name === "slow.zip") return createSlowFile(name);
    if (name !== "broken.zip") return undefined;
    // The first response breaks off, and the request that resumes the download is refused.
    const response = isBrokenFileGone
      ? new Response(null, { status: 404 })
      : createSlowFile(name, CHUNKS_BEFORE_BREAK);
    // Alternates, so a third request starts a download that breaks off again.
    isBrokenFileGone = !isBrokenFileGone;
    return response;
  };
}

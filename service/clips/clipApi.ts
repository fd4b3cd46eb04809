/*
 * Takes in video uploads from workspace members and plays them back by id. Both routes identify
 * the visitor first, and that member's workspace decides where a clip is filed or looked for. An
 * upload passes its checks before it reaches `authority.clips`, the store that both routes share.
 */
import * as z from "zod/mini";
import type { Endpoint } from "../authority/authority.ts";
import { createSuccess, parseInput, parseQuery, Refusal } from "../authority/refusal.ts";
import { identifyVisitor } from "../web/visitor.ts";

/* Where the clip recorder of the workspace's page uploads to, and where the page plays clips from. */

const mimeTypeSchema = z.string().check(z.regex(/^video\/[\w.+-]+(;[\w =.,"+-]*)?$/));
/**
 * Query values are text. Matching digits alone keeps signs, fractions and NaN out of the later
 * `Number` call: "2000" becomes 2000.
 */
const querySchema = z.strictObject({
  source: z.string().check(z.regex(/^[a-z_]+$/)),
  duration_ms: z.string().check(z.regex(/^\d+$/)),
});

export const CLIP_API: Readonly<Record<string, Endpoint>> = {
  async "PUT /api/v1/web/clips/:id"(authority, request, host, { id }) {
    const member = await identifyVisitor(authority, request, host);
    const { source, duration_ms } = parseQuery(querySchema, new URL(request.url));
    const mimeType = parseInput(mimeTypeSchema, request.headers.get("content-type"));
    const bytes = new Uint8Array(await request.arrayBuffer());
    if (bytes.length === 0) throw new Refusal(400, "EMPTY_CLIP", "The clip has no content");
    authority.clips.put({
      id: id!,
      workspace: member.workspace.label,
      by: member.user.name,
      recordedAt: new Date(authority.now()).toISOString(),
      durationMs: Number(duration_ms),
      source,
      mimeType,
      bytes,
    });
    // Sent after `put`, so a page that reacts by listing the clips can find this one.
    member.send({ type: "clip:saved", data: { clip_id: id } });
    return createSuccess({});
  },
  async "GET /api/v1/web/clips/:id"(authority, request, host, { id }) {
    const { workspace } = await identifyVisitor(authority, request, host);
    // A clip of another workspace gives the same 404 as an unknown id.
    const clip = authority.clips.list(workspace.label).find((one) => one.id === id);
    if (!clip) throw new Refusal(404, "NOT_FOUND", "There is no such clip");
    return new Response(clip.bytes, { headers: { "content-type": clip.mimeType } });
  },
};

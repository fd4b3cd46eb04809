/*
 * Exercises the clip routes against one service that both tests share, so the second test counts
 * on the clip that the first one leaves behind. Uploads and playback go to `service.handle` as raw
 * requests, so bytes and content type can be compared exactly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { WorkspaceContents } from "../sampleContent.ts";
import { startTestClient } from "../testClient.ts";
import { MARA } from "../users.ts";

const { service, call, openBrowserSession } = await startTestClient();
const larkspur = service.member("larkspur");
const session = await openBrowserSession(await service.signIn(MARA.userHash), larkspur);

const API = "https://larkspur.palvix.test/api/v1/web";
const VIDEO = { ...session, "content-type": "video/webm;codecs=vp8,opus" };

const upload = (id: string, body: Uint8Array<ArrayBuffer>, headers: Record<string, string> = VIDEO) =>
  service.handle(
    new Request(`${API}/clips/${id}?source=camera&duration_ms=2000`, { method: "PUT", headers, body }),
  );

test("a member's clip is listed and played as it was uploaded; a second upload replaces it", async () => {
  // Both rounds use the same id, so the list below must hold a single clip. The second body
  // contains 255, which is not valid UTF-8, so a detour through text would change it.
  for (const bytes of [[1], [26, 69, 223, 163, 0, 255]]) {
    assert.equal((await upload("first-take", new Uint8Array(bytes))).status, 200);
  }
  const { clips } = (await call<WorkspaceContents>(`${API}/contents`, undefined, session)).data;
  assert.deepEqual(
    clips.map(({ id, by, durationMs }) => [id, by, durationMs]),
    [["first-take", MARA.name, 2000]],
  );
  const played = await service.handle(new Request(`${API}/clips/first-take`, { headers: session }));
  assert.equal(played.headers.get("content-type"), VIDEO["content-type"]);
  assert.deepEqual([...new Uint8Array(await played.arrayBuffer())], [26, 69, 223, 163, 0, 255]);
});

test("refuses an empty clip, other content and strangers", async () => {
  const byte = new Uint8Array(1);
  assert.equal((await upload("second-take", new Uint8Array())).status, 400);
  assert.equal((await upload("second-take", byte, { ...session, "content-type": "text/html" })).status, 400);
  // Only the cookie is blanked and the content stays acceptable, so the 401 must come from the
  // identity check.
  assert.equal((await upload("second-take", byte, { ...VIDEO, cookie: "" })).status, 401);
  // Still the first test's clip alone: no refused upload was stored.
  assert.equal(service.clips.list("larkspur").length, 1);
});

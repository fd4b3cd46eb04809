import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { nativeImage, type Session } from "electron";
import { encodePng } from "../../../runtime/shell/images/png.ts";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createTestFetch, flush, hang, type SentRequest } from "../../testing/testFetch.ts";
import { createIconResolver, decodeNotificationIcon } from "./notificationIcons.ts";

const WORKSPACE = "https://here.example/";
const ICON = `${WORKSPACE}ada.png`;

const paint = (width: number, height: number) =>
  encodePng({ width, height, pixels: new Uint8Array(width * height * 4).fill(200) });
const answerWith = (body: Uint8Array<ArrayBuffer>, init?: ResponseInit) => () => new Response(body, init);
const answerImage = answerWith(new Uint8Array(paint(8, 8)), { headers: { "content-type": "image/png" } });

function createResolver(t: TestContext, answer: (request: SentRequest) => Response | Promise<Response>) {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 1 });
  const server = { answer };
  const { fetchImpl, requests } = createTestFetch((request) => server.answer(request));
  const resolveIcon = createIconResolver(() => ({ fetch: fetchImpl }) as unknown as Session);
  return {
    server,
    requests,
    /** Resolves to whether there is an icon once the notification has to be shown. */
    async hasIcon(icon = ICON, workspaceUrl = WORKSPACE) {
      const image = resolveIcon(icon, workspaceUrl);
      await flush();
      await flush();
      t.mock.timers.tick(250);
      return (await image) !== undefined;
    },
  };
}

test("scales an icon down to 128 pixels, and rejects a large one before decoding it", (t) => {
  const decode = t.mock.method(nativeImage, "createFromBuffer");
  const jpeg = nativeImage.createFromBuffer(paint(16, 8)).toJPEG(80);
  const cases: [string, Buffer, object | undefined][] = [
    ["small", paint(40, 20), { width: 40, height: 20 }],
    ["scaled", paint(1024, 512), { width: 128, height: 64 }],
    ["JPEG", jpeg, { width: 16, height: 8 }],
    ["cut-off JPEG", jpeg.subarray(0, 12), undefined],
    ["neither", Buffer.from("<svg/>"), undefined],
  ];
  for (const [name, bytes, size] of cases) {
    assert.deepEqual(decodeNotificationIcon(bytes)?.getSize(), size, name);
  }
  const decodedBefore = decode.mock.callCount();
  const wide = paint(8, 8);
  wide.writeUInt32BE(4096, 16);
  assert.equal(decodeNotificationIcon(wide), undefined);
  assert.equal(decode.mock.callCount(), decodedBefore);
});

test("requests only public https URLs of the workspace, without credentials or redirects", async (t) => {
  const { hasIcon, requests } = createResolver(t, answerImage);
  for (const [icon, workspaceUrl] of [
    ["http://here.example/ada.png"],
    ["https://elsewhere.example/ada.png"],
    ["https://user:secret@here.example/ada.png"],
    ["https://10.1.2.3/ada.png", "https://10.1.2.3/"],
    ["https://[::1]/ada.png", "https://[::1]/"],
    ["https://a.localhost./ada.png", "https://a.localhost./"],
    ["data:image/svg+xml;base64,PHN2Zy8+"],
  ]) {
    assert.equal(await hasIcon(icon, workspaceUrl), false, icon);
  }
  assert.equal(requests.length, 0);
  assert.equal(await hasIcon(`${ICON}#face`), true);
  const [{ url, init }] = requests as [SentRequest];
  assert.deepEqual([url, init.credentials, init.redirect], [ICON, "omit", "error"]);
});

test("caches an icon or its refusal for 15 minutes, and tries again after a temporary failure", async (t) => {
  const huge = { headers: { "content-length": "3000000" } };
  const cases: [string, () => Response | Promise<Response>, requests: number][] = [
    ["an icon", answerImage, 1],
    ["not found", () => new Response(null, { status: 404 }), 1],
    ["not an image", () => Response.json({}), 1],
    ["too large", answerWith(new Uint8Array(8), huge), 1],
    ["unavailable", () => new Response(null, { status: 503 }), 2],
    ["a redirect", () => Promise.reject(new TypeError("redirect")), 2],
  ];
  for (const [name, answer, expected] of cases) {
    await t.test(name, async (t) => {
      const { hasIcon, requests } = createResolver(t, answer);
      await hasIcon();
      await hasIcon();
      assert.equal(requests.length, expected);
      t.mock.timers.tick(15 * MS_PER_MINUTE);
      await hasIcon();
      assert.equal(requests.length, expected + 1);
    });
  }
});

test("a notification waits at most 250 ms for its icon, which the next one then has", async (t) => {
  const answer = Promise.withResolvers<Response>();
  const { hasIcon } = createResolver(t, () => answer.promise);
  assert.equal(await hasIcon(), false);
  answer.resolve(answerImage());
  assert.equal(await hasIcon(), true);
});

test("fetches four icons at a time, and fails a seventeenth without caching it", async (t) => {
  const { hasIcon, requests, server } = createResolver(t, hang);
  await Promise.all(Array.from({ length: 17 }, (_, index) => hasIcon(`${WORKSPACE}${index}.png`)));
  assert.equal(requests.length, 4);
  server.answer = answerImage;
  for (let round = 0; round < 4; round += 1) {
    t.mock.timers.tick(5000);
    await flush();
  }
  assert.equal(requests.length, 16);
  assert.equal(await hasIcon(`${WORKSPACE}16.png`), true);
});

import assert from "node:assert/strict";
import { test } from "node:test";
import { createTestFetch, flush } from "../../testing/testFetch.ts";
import { createPalvixApiError, readApiErrors, runPalvixApiCall } from "./apiErrors.shared.ts";
import { withPalvixApiResponse } from "./apiRequest.ts";
import { readBoundedPalvixJson, readPalvixApiErrorResponse } from "./responseBodies.ts";

const ENDPOINT = "https://palvix.example/api";

test("always omits cookies and refuses redirects, and aborts the request afterwards", async () => {
  const { fetchImpl, requests } = createTestFetch(() => new Response("fine"));
  const init = { credentials: "include", redirect: "follow" } as const;
  assert.equal(
    await withPalvixApiResponse(ENDPOINT, init, "Test", fetchImpl, (response) => response.text()),
    "fine",
  );
  const { credentials, redirect, signal } = requests[0]!.init;
  assert.deepEqual([credentials, redirect, signal?.aborted], ["omit", "error", true]);
});

test("blocks a response that was redirected or comes from another origin", async () => {
  for (const [property, value] of [
    ["redirected", true],
    ["url", "https://elsewhere.example/api"],
  ] as const) {
    const { fetchImpl } = createTestFetch(() => Object.defineProperty(new Response(), property, { value }));
    await assert.rejects(
      withPalvixApiResponse(ENDPOINT, {}, "Test", fetchImpl, () => assert.fail()),
      {
        status: 0,
        code: "AUTH_REDIRECT_BLOCKED",
      },
    );
  }
});

test("times out after 30 s when the body stalls", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { fetchImpl, requests } = createTestFetch(
    ({ init }) =>
      new Response(
        new ReadableStream({ start: (body) => init.signal?.addEventListener("abort", () => body.error()) }),
      ),
  );
  const call = withPalvixApiResponse(ENDPOINT, {}, "Test", fetchImpl, (response) =>
    readBoundedPalvixJson(response, 10),
  );
  await flush();
  t.mock.timers.tick(29_999);
  assert.equal(requests[0]!.init.signal?.aborted, false);
  t.mock.timers.tick(1);
  await assert.rejects(call, { status: 0, code: "REQUEST_TIMEOUT", message: /^Test timed out/ });
});

test("cancels an endless body at the limit, and does not read one that declares too much", async () => {
  for (const [headers, expectedReads] of [
    [{}, 3],
    [{ "content-length": "9" }, 0],
  ] as const) {
    const seen = { reads: 0, isCancelled: false };
    const body = new ReadableStream(
      {
        pull(controller) {
          seen.reads += 1;
          controller.enqueue(new Uint8Array(4));
        },
        cancel() {
          seen.isCancelled = true;
        },
      },
      { highWaterMark: 0 },
    );
    await assert.rejects(readBoundedPalvixJson(new Response(body, { headers }), 8), {
      code: "AUTH_RESPONSE_CAPACITY_EXCEEDED",
    });
    assert.deepEqual(seen, { reads: expectedReads, isCancelled: true });
  }
});

test("summarises error bodies without ever failing", async () => {
  const cases: [body: unknown, summary: object][] = [
    [
      { errors: [{ key: "KEY", message: " two\n lines " }], message: "outer" },
      { code: "KEY", message: "two lines" },
    ],
    [{ errors: [{ key: "KEY" }, { key: 7 }], message: "outer" }, { message: "outer" }],
    [
      { error: "invalid_grant", message: " ", error_description: "why" },
      { message: "why", oauthError: "invalid_grant" },
    ],
    [{ message: "x".repeat(300) }, { message: `${"x".repeat(199)}…` }],
    [{ message: "x".repeat(65_536) }, {}],
    [["not an object"], {}],
  ];
  for (const [body, summary] of cases)
    assert.deepEqual(await readPalvixApiErrorResponse(Response.json(body)), summary);
  assert.deepEqual(await readPalvixApiErrorResponse(new Response("<html>")), {});
});

test("reads an error list that is wrapped in an error's message", () => {
  assert.deepEqual(readApiErrors(new Error(' {"errors":{"key":"KEY","extra":1}}')), [
    { key: "KEY", extra: 1 },
  ]);
  assert.deepEqual(readApiErrors(new Error("{ broken")), []);
});

test("runPalvixApiCall keeps the status and code that IPC would drop", async () => {
  const fail = (error: unknown) => runPalvixApiCall(() => Promise.reject(error));
  assert.deepEqual(await fail(createPalvixApiError("No", 401, "KEY")), {
    ok: false,
    error: { message: "No", status: 401, code: "KEY" },
  });
  assert.deepEqual(await fail("text"), { ok: false, error: { message: "text", status: 0 } });
});

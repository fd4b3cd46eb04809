/*
 * Checks that sign-in diagnostics are reduced to fixed vocabularies before they are logged, and
 * that an error is recognised by its class rather than by its name.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  createAuthCallbackError,
  getExchangeErrorMetadata,
  getResponseContentType,
  getUnderlyingErrorMetadata,
  isAuthCallbackError,
} from "./signInErrors.ts";

test("logs only names and codes from the safe lists", () => {
  const describe = (name: string, code: string) => {
    const underlying = Object.assign(new Error("secret", { cause: { code } }), { name });
    return getExchangeErrorMetadata(
      createAuthCallbackError("Failed", true, getUnderlyingErrorMetadata(underlying)),
    );
  };
  assert.deepEqual(describe("TypeError", "ECONNRESET"), { errorName: "TypeError", causeCode: "ECONNRESET" });
  // An unlisted name falls back to "Error", while an unlisted code is left out altogether.
  assert.deepEqual(describe("secret", "secret"), { errorName: "Error" });
  // The code comes from the message here, without its `net::` prefix, and must still be on the
  // list.
  assert.deepEqual(
    ["net::ERR_NAME_NOT_RESOLVED", "net::ERR_SECRET"].map(
      (message) => getUnderlyingErrorMetadata(new Error(message)).causeCode,
    ),
    ["ERR_NAME_NOT_RESOLVED", undefined],
  );

  // "text/secret" counts as text because only the prefix is compared, and an empty header value
  // reads as missing.
  const types = ["application/problem+json", "Text/HTML; charset=utf-8", "text/secret", "secret/secret", ""];
  assert.deepEqual(
    types.map((type) => getResponseContentType(new Response(null, { headers: { "content-type": type } }))),
    ["json", "html", "text", "other", "missing"],
  );
});

test("does not mistake an error that only has the name for its own", () => {
  assert.equal(
    isAuthCallbackError(Object.assign(new Error(), { name: "OAuthError", retryable: true })),
    false,
  );
});

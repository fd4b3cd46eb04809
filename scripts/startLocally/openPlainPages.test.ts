/*
 * Puts a mock beneath the replaced `shell.openExternal` and checks which addresses reach it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { shell } from "electron";

test("sends only the auth roots' pages to their plain-http origin", async (t) => {
  const opened = t.mock.method(shell, "openExternal", async () => {});
  process.env.ZORBEL_DEV_PLAIN_PAGES = JSON.stringify({ "palvix.test": "http://127.0.0.1:5000" });
  // Imported only now: on loading, the module reads the variable and binds the current
  // `openExternal`, so both must be in place.
  await import("./openPlainPages.ts");

  const others = ["https://larkspur.palvix.test/inbox", "mailto:mara@palvix.test", "no URL"];
  for (const url of ["https://palvix.test/check-email?a=b%2Fc", ...others]) await shell.openExternal(url);
  assert.deepEqual(
    opened.mock.calls.map((call) => call.arguments[0]),
    ["http://127.0.0.1:5000/check-email?a=b%2Fc", ...others],
  );
});

/*
 * Runs custom schemes end to end in a real browser: URL translation, scheme registration and the
 * Content Security Policy changes. Both registrations happen at module level, before a page opens,
 * and the tests share the resulting scheme map. The first two tests put handlers on the default
 * session, while the last uses a partition with handlers of its own.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, waitFor } from "../fixture.ts";
import { session } from "../session/session.ts";
import { protocol } from "./protocol.ts";

after(stopBrowsers);

// Exists only to be replaced by the next call, which a later test checks.
protocol.registerSchemesAsPrivileged([{ scheme: "lost", privileges: { standard: true } }]);
protocol.registerSchemesAsPrivileged([
  { scheme: "zorbel-app", privileges: { standard: true, secure: true } },
  {
    scheme: "reports",
    privileges: { secure: true, supportFetchAPI: true, corsEnabled: true, bypassCSP: true },
  },
]);

const html = (text: string, policy = "default-src 'self'") =>
  new Response(text, { headers: { "content-type": "text/html", "content-security-policy": policy } });

test("the main process sees a custom scheme's real URLs, never the https alias", async () => {
  const asked: string[] = [];
  protocol.handle("zorbel-app", ({ url, method }) => {
    asked.push(`${method} ${url}`);
    if (url.endsWith(".js")) {
      // The title reports what the page can see: "true object" means that the https alias counts
      // as a secure context, where `navigator.mediaDevices` exists.
      const code = "document.title = isSecureContext + ' ' + typeof navigator.mediaDevices";
      return new Response(code, { headers: { "content-type": "text/javascript" } });
    }
    return url.includes("index")
      ? html(`<script type="module" src="/page.js"></script>`)
      : new Response(null, { status: 404 });
  });
  const page = openPage();
  await page.loadURL("zorbel-app://app/index.html?x=1#part");
  assert.deepEqual(asked, ["GET zorbel-app://app/index.html?x=1#part", "GET zorbel-app://app/page.js"]);
  assert.deepEqual(
    [page.getURL(), page.mainFrame.url, page.mainFrame.origin, page.getTitle()],
    [
      "zorbel-app://app/index.html?x=1#part",
      "zorbel-app://app/index.html?x=1#part",
      "zorbel-app://app",
      "true object",
    ],
  );
  assert.equal(page.navigationHistory.getEntryAtIndex(0).url, "zorbel-app://app/index.html?x=1#part");

  // Starts waiting before the script runs, so the message cannot be missed. The inline script has
  // no nonce, so the page's policy must still block it.
  const line = waitFor(page, "console-message");
  void page.executeJavaScript(
    "const inline = document.createElement('script'); inline.text = '1'; document.head.append(inline)",
  );
  assert.match(String((await line)[2]), /Content Security Policy/);
  protocol.unhandle("zorbel-app");
  // With the handler gone nothing can serve the scheme, so loading must fail.
  await assert.rejects(page.loadURL("zorbel-app://app/index.html"));
  page.close();
});

test("registerSchemesAsPrivileged replaces the schemes of an earlier call", async () => {
  // The handler is present, so the failure can only come from the dropped registration. Error -2
  // is Chromium's general ERR_FAILED.
  protocol.handle("lost", () => html("found"));
  const page = openPage();
  await assert.rejects(page.loadURL("lost://app/"), { errno: -2 });
  page.close();
});

test("a page can fetch from a bypassCSP scheme despite its CSP, using its session's handlers", async () => {
  const own = session.fromPartition("reporting");
  own.protocol.handle("https", () => html("<title>Hosted</title>", "default-src 'none'"));
  // Covers the other branch: the `connect-src` in the meta element is extended, while the header
  // has neither directive and gains no source.
  own.protocol.handle("zorbel-app", () =>
    html(
      `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; connect-src 'self'">`,
      "base-uri 'self'",
    ),
  );
  own.protocol.handle("reports", async (request) => new Response(`${request.url} ${await request.text()}`));
  const page = openPage({ session: own as never });
  await page.loadURL("https://team.palvix.test/");
  // The extra header makes this cross-origin request need a preflight. The echoed text shows that
  // the real URL and the body reach the handler.
  const report = `fetch("reports://ready/now", { method: "POST", body: "it", headers: { "x-kind": "1" } }).then((answer) => answer.text())`;
  assert.equal(await page.executeJavaScript(report), "reports://ready/now it");
  await page.loadURL("zorbel-app://app/");
  assert.equal(await page.executeJavaScript(report), "reports://ready/now it");
  own.protocol.unhandle("https");
  assert.equal(own.protocol.isProtocolHandled("https"), false);
  // Now the request goes to the real network, where the reserved "test" domain does not resolve.
  // Error -105 is ERR_NAME_NOT_RESOLVED.
  await assert.rejects(page.loadURL("https://team.palvix.test/"), { errno: -105 });
  page.close();
});

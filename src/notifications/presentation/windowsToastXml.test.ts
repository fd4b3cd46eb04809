/*
 * Compares the generated toast XML with literal strings, so attribute order and escaping count.
 * One test covers text that XML cannot carry as it is, the other how buttons share the limited
 * places.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { buildWindowsToastXml } from "./windowsToastXml.ts";

/**
 * The empty body leaves the title as the only text line.
 */
const TOAST = {
  notificationId: "id",
  title: "Title",
  body: "",
  labels: { close: "Close", reply: "Reply", replyPlaceholder: "Type" },
};

// U+0001 disappears, the lone surrogate becomes U+FFFD, and the emoji, a valid surrogate pair,
// stays.
test("escapes text, and drops what XML cannot hold", () => {
  assert.equal(
    buildWindowsToastXml({ ...TOAST, title: `<a\u0001 b="&'">\uD800😀`, launch: '"', silent: true }),
    '<toast launch="&quot;"><visual><binding template="ToastGeneric">' +
      "<text>&lt;a b=&quot;&amp;&apos;&quot;&gt;\uFFFD😀</text>" +
      '</binding></visual><audio silent="true"/></toast>',
  );
});

// 5 - 1 - 1 leaves room for three actions, so "D" is dropped.
test("the close and reply buttons take two of the five places", () => {
  const xml = buildWindowsToastXml({
    ...TOAST,
    launch: "go",
    requireInteraction: true,
    canReply: true,
    actions: ["A", "B", "C", "D"].map((text) => ({ type: "button", text })),
  });
  assert.match(xml, /^<toast launch="go" scenario="reminder">.*<actions><input id="reply" /);
  assert.deepEqual(
    [...xml.matchAll(/arguments="(.*?)" content="(.*?)"/g)].map(([, args, text]) => `${text}: ${args}`),
    [
      "Close: dismiss",
      "A: type=action&amp;action=0&amp;launch=go&amp;tag=id",
      "B: type=action&amp;action=1&amp;launch=go&amp;tag=id",
      "C: type=action&amp;action=2&amp;launch=go&amp;tag=id",
      "Reply: type=reply&amp;launch=go&amp;tag=id",
    ],
  );
});

/*
 * Checks how a page's use of permissions reaches the session's handlers, and how their answers
 * show up in the page. The first test takes one page through several stages, from no handlers to
 * refusal to grants, and its steps depend on that order. The other two follow links to external
 * applications, with the `openExternal` hook resolving a promise in place of launching anything.
 * The tests share only the server and open their own pages.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { connectApplication } from "../applicationHooks.ts";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, serve, type TestServer } from "../fixture.ts";
import { pageControl } from "../pages/webContents.ts";
import { session } from "./session.ts";

let server: TestServer;

before(async () => {
  server = await serve({ "/": "<title>Asks</title>" });
});

after(async () => {
  server.close();
  await stopBrowsers();
});

test("permission requests go to the async request handler, and queries to the check handler", async () => {
  const own = session.fromPartition("asking");
  const page = openPage({ session: own as never });
  await page.loadURL(`${server.origin}/`);
  // Source text that is spliced into the page scripts, so a refused call resolves to the error's
  // name instead of rejecting.
  const refusal = "(error) => error.name";
  const listen = `navigator.mediaDevices.getUserMedia({ audio: true }).then((stream) => stream.getTracks().length, ${refusal})`;
  const state =
    "navigator.permissions.query({ name: 'microphone' }).then(({ state }) => state + Notification.permission)";
  // No handler is set yet, so both halves are granted: the microphone query and
  // `Notification.permission`.
  assert.equal(await page.executeJavaScript(state), "grantedgranted");

  const asked: unknown[] = [];
  let allow = false;
  // Answers after 20 ms, so the page's request has to wait for an asynchronous answer. `allow` is
  // read when the request is made, and changing the variable later is enough to change the
  // outcome.
  own.setPermissionRequestHandler((contents, permission, answer, details) => {
    asked.push([contents, permission, details]);
    setTimeout(answer, 20, allow);
  });
  // Refuses "media" only, which is why the state below reads "denied" for the microphone and
  // "granted" for notifications.
  own.setPermissionCheckHandler((_contents, permission, origin, { mediaType }) => {
    asked.push([permission, origin, mediaType]);
    return permission !== "media";
  });
  assert.equal(await page.executeJavaScript(listen), "NotAllowedError");
  assert.equal(await page.executeJavaScript(state), "deniedgranted");
  // The exact list shows that `getUserMedia` reached only the request handler, with an array of
  // media types, and that the two state reads reached only the check handler, with a single type
  // or none. It is compared here because later checks would add entries.
  assert.deepEqual(asked, [
    [
      page,
      "media",
      {
        requestingUrl: `${server.origin}/`,
        isMainFrame: true,
        mediaTypes: ["audio"],
        securityOrigin: `${server.origin}/`,
      },
    ],
    ["media", `${server.origin}/`, "audio"],
    ["notifications", `${server.origin}/`, undefined],
  ]);
  const labels = `navigator.mediaDevices.enumerateDevices()
    .then((all) => all.map(({ label }) => label).join(""))`;
  // Device labels are blank while the check handler refuses "media".
  assert.equal(await page.executeJavaScript(labels), "");
  // Tries the default output "" and then a specific device on both an audio element and an audio
  // context. The results come in that order, so with "media" refused the default succeeds and the
  // named device fails for each player.
  const play = `(async () => {
    const devices = await navigator.mediaDevices.enumerateDevices();
    const { deviceId } = devices.findLast(({ kind }) => kind === "audiooutput");
    const choose = (player, id) => player.setSinkId(id).then(() => player.sinkId === id, ${refusal});
    const players = [new Audio(), new AudioContext()];
    return Promise.all(players.flatMap((player) => [choose(player, ""), choose(player, deviceId)]));
  })()`;
  const refused = "NotAllowedError";
  assert.deepEqual(await page.executeJavaScript(play), [true, refused, true, refused]);
  // Looks only at the media type, so the named devices succeeding below means that choosing an
  // output is checked as "audio".
  own.setPermissionCheckHandler((_contents, _permission, _origin, { mediaType }) => mediaType === "audio");
  assert.deepEqual(await page.executeJavaScript(play), [true, true, true, true]);
  allow = true;
  // The result is the number of tracks in the granted stream.
  assert.equal(await page.executeJavaScript(listen), 1);
  const write = `navigator.clipboard.writeText("x").then(() => "written", ${refusal})`;
  // The check handler now refuses whatever is not "audio", yet the write succeeds. The second
  // argument runs the script as a user gesture.
  assert.equal(await page.executeJavaScript(write, true), "written");
  page.close();
});

test("an external URL emits 'will-navigate', then requests the openExternal permission", async () => {
  const own = session.fromPartition("leaving");
  const page = openPage({ session: own as never });
  await page.loadURL(`${server.origin}/`);
  const events: string[] = [];
  // The hook is connected before the navigation so that the opened URL cannot be missed.
  const opened = new Promise((resolve) => connectApplication({ openExternal: resolve }));
  page.on("will-navigate", ({ url }: { url: string }) => events.push(`will-navigate ${url}`));
  own.setPermissionRequestHandler((_contents, permission, answer, details) => {
    events.push(`${permission} ${(details as { externalURL: string }).externalURL}`);
    answer(true);
  });
  await page.executeJavaScript("location.href = 'mailto:someone@palvix.test'", true);
  assert.equal(await opened, "mailto:someone@palvix.test");
  // The order matters: 'will-navigate' comes before the permission request.
  assert.deepEqual(events, [
    "will-navigate mailto:someone@palvix.test",
    "openExternal mailto:someone@palvix.test",
  ]);
  // Handing the URL to another application leaves the page where it was.
  assert.equal(page.getURL(), `${server.origin}/`);
  page.close();
});

test("a page still receives input after following a link to another application", async () => {
  const page = openPage();
  await page.loadURL(`${server.origin}/`);
  // The link fills the viewport, so a click at (50, 50) hits it.
  await page.executeJavaScript(
    `document.body.innerHTML = '<a style="position: fixed; inset: 0" href="sketchpad://board">'`,
  );
  // A fresh promise per click proves that this click got through; one that had already resolved
  // would hide a page that stopped responding after the first.
  for (const _click of [1, 2, 3]) {
    const opened = new Promise((resolve) => connectApplication({ openExternal: resolve }));
    for (const type of ["mouseDown", "mouseUp"] as const) {
      await pageControl(page).input({ type, x: 50, y: 50, button: "left", clickCount: 1 });
    }
    assert.equal(await opened, "sketchpad://board");
  }
  page.close();
});

/*
 * Tests when the launch splash leaves, for which reason, and what is cleaned up afterwards.
 * `showSplash` opens a root window on fake web contents and returns named steps, which the table
 * below combines into sequences. The steps resolve or reject scripts and loads by hand and advance
 * a test clock, so each order of events can be replayed exactly.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { View, type WebContents } from "electron";
import { FakeWebContents, type WebContentsView } from "../../testing/testElectron.ts";
import { createTestRootWindow, settle } from "../../testing/testRootWindow.ts";

async function showSplash(t: TestContext) {
  const root = await createTestRootWindow(t);
  root.presentRootWindowUnderLaunchSplash();
  const view = root.window.contentView.children[0] as unknown as WebContentsView;
  // The main frame shares the fake's `executeJavaScript`, so scripts that are run in the frame
  // also show up in `scripts`, where the steps answer them. The same is done for each workspace
  // below.
  view.webContents.mainFrame.executeJavaScript = view.webContents.executeJavaScript;
  let workspace: FakeWebContents;
  const activate = () => {
    workspace = new FakeWebContents();
    workspace.mainFrame.executeJavaScript = workspace.executeJavaScript;
    root.noteActiveWorkspaceContents(workspace as unknown as WebContents);
    workspace.emit("dom-ready");
  };
  // Kept so that a step can still answer the first workspace's probe after a second one has
  // replaced it.
  let firstWorkspace: FakeWebContents | undefined;
  const steps = {
    "the shell is ready": root.markLaunchSplashShellReady,
    "12 s pass": () => root.advanceTime(12_000),
    "no workspace": () => root.noteActiveWorkspaceContents(null),
    "a workspace": () => {
      activate();
      firstWorkspace ??= workspace;
    },
    "it paints": () => workspace.scripts.at(-1)!.resolve("ready"),
    "the first one paints": () => firstWorkspace!.scripts[0]!.resolve("ready"),
    "it never paints": () => workspace.scripts.at(-1)!.resolve("timeout"),
    "it loads a new document": () => workspace.emit("dom-ready"),
    "it is redirected": () => workspace.emit("did-fail-load", {}, -3, "", "", true),
    "a frame fails": () => workspace.emit("did-fail-load", {}, -105, "", "", false),
    "it fails": () => workspace.emit("did-fail-load", {}, -105, "", "", true),
    "it crashes": () => workspace.emitRenderProcessGone("crashed"),
    "the splash fails": () => view.webContents.loads[0]!.reject(new Error("ERR_FAILED")),
  };
  return { root, view, steps };
}

type Step = keyof Awaited<ReturnType<typeof showSplash>>["steps"];

/**
 * Each sequence must keep the splash up until its last step. In the third, the first workspace's
 * "ready" is ignored because its probe was stopped when the second took over. In the fifth, both
 * the missing workspace and the maximum duration apply once the shell is ready, and the missing
 * workspace is the reason that gets logged.
 */
const cases: [Step[], reason: string][] = [
  [["a workspace", "it paints"], "workspace-painted"],
  [["a workspace", "it never paints", "it loads a new document", "it paints"], "workspace-painted"],
  [["a workspace", "a workspace", "the first one paints", "it crashes"], "workspace-renderer-gone"],
  [["a workspace", "it is redirected", "a frame fails", "it fails"], "workspace-load-failed"],
  [["no workspace", "12 s pass", "the shell is ready"], "no-workspace-view"],
  [["the shell is ready", "no workspace"], "no-workspace-view"],
  [["no workspace", "a workspace", "the shell is ready", "12 s pass"], "max-duration"],
  [["12 s pass", "no workspace", "a workspace", "the shell is ready"], "max-duration"],
  [["the splash fails"], "page-failed"],
];
for (const [sequence, reason] of cases) {
  test(`hides the splash only after the last of: ${sequence.join(", ")}`, async (t) => {
    const { root, steps } = await showSplash(t);
    for (const step of sequence) {
      // Checked before every step, so a splash that leaves too early fails at the step that
      // follows.
      assert.ok(root.isLaunchSplashVisible(), `The splash was hidden before: ${step}`);
      await steps[step]();
      await settle();
    }
    // The splash stops counting as visible when its fade starts, so the fade need not finish here.
    // The count of 1 also shows that the hide was logged just once.
    assert.deepEqual([root.isLaunchSplashVisible(), root.countLogged(`"reason":"${reason}"`)], [false, 1]);
  });
}

test("the splash covers the window and its views until it fades out or the fade times out", async (t) => {
  const { root, view } = await showSplash(t);
  const { contentView } = root.window;
  contentView.addChildView(new View());
  root.raiseLaunchSplash();
  root.window.setContentSize(700, 500);
  assert.equal(contentView.children.at(-1), view);
  assert.deepEqual(view.getBounds(), { x: 0, y: 0, width: 700, height: 500 });

  root.releaseLaunchSplashAfterShellFailure();
  // The fade script is never answered, so the splash stays for the whole hide budget of 1700 + 200
  // + 350 = 2250 ms. At 2249 ms both views are still there, and 1 ms later only the added one is
  // left.
  await root.advanceTime(2249);
  assert.equal(contentView.children.length, 2);
  await root.advanceTime(1);
  assert.deepEqual([contentView.children.length, view.webContents.isDestroyed()], [1, true]);
});

test("destroys the splash contents when the window is destroyed", async (t) => {
  const { root, view } = await showSplash(t);
  root.window.destroy();
  assert.deepEqual([view.webContents.isDestroyed(), root.isLaunchSplashVisible()], [true, false]);
});

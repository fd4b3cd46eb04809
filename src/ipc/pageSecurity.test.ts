import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { WebContents } from "electron";
import {
  createHardenedWebPreferences,
  isNavigationSelfGuarded,
  isSameWebFrame,
  restrictWindowNavigation,
} from "./pageSecurity.ts";

test("isSameWebFrame requires the same processId and frameToken", () => {
  const frame = { processId: 1, frameToken: "a" };
  const gone = {
    processId: 1,
    get frameToken(): string {
      throw new Error("Render frame was disposed");
    },
  };
  assert.ok(isSameWebFrame(frame, { ...frame }));
  for (const other of [{ processId: 2, frameToken: "a" }, { processId: 1, frameToken: "b" }, gone, null]) {
    assert.ok(!isSameWebFrame(frame, other));
    assert.ok(!isSameWebFrame(other, frame));
  }
  assert.ok(!isSameWebFrame(null, null));
});

test("createHardenedWebPreferences ignores overrides of security options", () => {
  const weakened = createHardenedWebPreferences({
    partition: "persist:p",
    scrollBounce: false,
    sandbox: false,
    nodeIntegration: true,
    webSecurity: false,
  });
  assert.equal(weakened.sandbox, true);
  assert.deepEqual(weakened, {
    ...createHardenedWebPreferences(),
    partition: "persist:p",
    scrollBounce: false,
  });
});

test("restrictWindowNavigation blocks disallowed URLs and all new windows", () => {
  let openWindow: (() => unknown) | undefined;
  const page = Object.assign(new EventEmitter(), {
    setWindowOpenHandler: (handler: () => unknown) => {
      openWindow = handler;
    },
  });
  const contents = page as unknown as WebContents;
  restrictWindowNavigation(contents, (url) => url === "zorbel-app://app/card.html");

  const isPrevented = (name: string, url: string) => {
    let prevented = false;
    page.emit(name, { url, preventDefault: () => (prevented = true) });
    return prevented;
  };
  for (const event of ["will-navigate", "will-frame-navigate", "will-redirect"]) {
    assert.ok(!isPrevented(event, "zorbel-app://app/card.html"), event);
    assert.ok(isPrevented(event, "zorbel-app://app/card.html#elsewhere"), event);
  }
  assert.deepEqual(openWindow?.(), { action: "deny" });
  assert.ok(isNavigationSelfGuarded(contents));
});

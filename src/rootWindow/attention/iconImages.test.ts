import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { app } from "electron";
import build from "../../../electron-builder.json" with { type: "json" };
import { getAppIconPath, getTrayIconPath, getWindowsTaskbarBadgePath } from "./iconImages.ts";

const root = fileURLToPath(new URL("../../..", import.meta.url));
const BADGES = [undefined, "•", 1, 2, 3, 4, 5, 6, 7, 8, 9, 10] as const;
const PACKAGES = { darwin: build.mac, win32: build.win, linux: build.linux };

function listImages(platform: keyof typeof PACKAGES): string[] {
  return [
    ...BADGES.map((badge) => getTrayIconPath({ platform, badge })),
    ...[true, false].map((isDarkMenuBar) => getTrayIconPath({ platform, isCapturing: true, isDarkMenuBar })),
    ...(platform === "win32" ? [getAppIconPath(), ...BADGES.map(getWindowsTaskbarBadgePath)] : []),
  ].filter((file) => file !== undefined);
}

/** Maps a file in the packaged resources folder to its source in the repository. */
function findSource(file: string, { extraResources }: (typeof PACKAGES)[keyof typeof PACKAGES]): string {
  const name = path.relative(process.resourcesPath, file);
  const resource = extraResources.find(({ to }) => name.startsWith(to) && to !== ".");
  return resource ? path.join(root, resource.from, path.relative(resource.to, name)) : file;
}

for (const isPackaged of [false, true]) {
  test(`every icon exists at the path that ${isPackaged ? "a packaged" : "a development"} build uses`, (t) => {
    t.mock.method(app, "getAppPath", () => path.join(root, "dist"));
    t.mock.getter(app, "isPackaged", () => isPackaged);
    for (const [platform, description] of Object.entries(PACKAGES)) {
      const files = listImages(platform as keyof typeof PACKAGES).map((file) =>
        findSource(file, description),
      );
      assert.deepEqual(
        [...files, path.join(root, description.icon)].filter((file) => !existsSync(file)),
        [],
      );
    }
  });
}

test("a numeric taskbar badge has an image only for positive integers", () => {
  const names = [0, -1, 1.5, 9, 10].map((badge) => path.basename(getWindowsTaskbarBadgePath(badge) ?? ""));
  assert.deepEqual(names, ["", "", "", "9.png", "9-plus.png"]);
});

/*
 * Checks when the development dock icon is extracted and when the cached image is reused, with a
 * fake in place of `iconutil`. The calls share one profile folder, so what one leaves behind
 * decides what the next does.
 */
import assert from "node:assert/strict";
import childProcess from "node:child_process";
import { copyFileSync, mkdirSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { app } from "electron";
import { systemIntegrationControls as system } from "../../../runtime/shell/system/systemIntegration.ts";
import { useNewProfile } from "../../testing/testLaunch.ts";
import { applyReadyAppBranding } from "./developmentDockIcon.ts";

test("extracts icon.icns once, if it exists, and sets it as the dock icon", async (context) => {
  const folder = useNewProfile(context);
  Object.defineProperty(process, "platform", { value: "darwin" });
  context.mock.method(app, "getAppPath", () => folder);
  let toolRuns = 0;
  const iconTool = (_tool: string, args: string[], _options: object, done: () => void) => {
    toolRuns += 1;
    mkdirSync(args.at(-1)!);
    copyFileSync(
      new URL("../../../images/taskbar/1.png", import.meta.url),
      join(args.at(-1)!, "icon_512x512@2x.png"),
    );
    done();
  };
  Object.assign(childProcess, { execFile: iconTool });
  // The code under test imports `execFile` by name. Without this call that binding would still be
  // the real function, and the fake would never run.
  syncBuiltinESMExports();

  await applyReadyAppBranding();
  assert.equal(system.readRequested().dockIcon, undefined);

  mkdirSync(join(folder, "build"));
  // An empty file is enough, as the fake tool never reads it.
  writeFileSync(join(folder, "build", "icon.icns"), "");
  await applyReadyAppBranding();
  await applyReadyAppBranding();
  assert.equal(system.readRequested().dockIcon, "image");
  assert.equal(toolRuns, 1);
});

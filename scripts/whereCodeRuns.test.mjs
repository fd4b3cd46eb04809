/*
 * Checks `whyImportIsMisplaced` against two tables of importing file and specifier, without
 * running esbuild. The files needn't exist, because the function looks only at the text of both
 * paths. One table holds imports that must give undefined, the other those that must be refused,
 * along with a part of the expected message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { whyImportIsMisplaced } from "./whereCodeRuns.mjs";

/**
 * "jotai/vanilla" is allowed here in the main process, while plain "jotai" is refused below in a
 * shared file. The stylesheet passes because it isn't code.
 */
const MAY = [
  ["src/app/start.ts", "../lang/urls.shared.ts"],
  ["src/app/start.ts", "node:fs"],
  ["src/app/start.ts", "jotai/vanilla"],
  ["src/lang/urls.shared.ts", "zod"],
  ["src/pages/rootWindow/rootWindow.bridge.ts", "electron"],
  ["src/pages/rootWindow/rootWindow.bridge.ts", "../../ipc/workspaceCalls.bridge.ts"],
  ["src/pages/rootWindow/rootWindow.tsx", "react-dom/client"],
  ["src/pages/rootWindow/rootWindow.tsx", "./rootWindow.css"],
];

/**
 * "path" stands for built-in modules imported without the "node:" prefix, which must be recognised
 * too. The third column is used as a regular expression, so special characters in it would need
 * escaping.
 */
const MUST_NOT = [
  ["src/lang/urls.shared.ts", "node:url", "only the main process has"],
  ["src/lang/urls.shared.ts", "path", "only the main process has"],
  ["src/lang/urls.shared.ts", "jotai", "isn't known to run anywhere"],
  ["src/lang/urls.shared.ts", "../app/start.ts", "runs in the main process"],
  ["src/app/start.ts", "react", "only pages have"],
  ["src/app/start.ts", "../pages/rootWindow/sideBar.tsx", "runs in a page"],
  ["src/app/start.ts", "./start.test.ts", "is no part of the application"],
  ["src/app/start.ts", "../../runtime/settings.ts", "is no part of the application"],
  ["src/pages/rootWindow/rootWindow.tsx", "electron", "only the main process and bridge scripts have"],
  ["src/pages/rootWindow/rootWindow.tsx", "./rootWindow.bridge.ts", "is a page's bridge script"],
  ["src/pages/rootWindow/rootWindow.bridge.ts", "node:fs", "only the main process has"],
  ["src/pages/rootWindow/rootWindow.bridge.ts", "../../store/actionBus.ts", "runs in the main process"],
];

test("code imports only what exists where it runs", () => {
  for (const [file, imported] of MAY) {
    assert.equal(whyImportIsMisplaced(file, imported), undefined, `${file} may import ${imported}`);
  }
});

test("an import that can't work where its file runs is refused with the reason", () => {
  for (const [file, imported, reason] of MUST_NOT) {
    assert.match(
      whyImportIsMisplaced(file, imported) ?? "",
      new RegExp(reason),
      `${file} imports ${imported}`,
    );
  }
});

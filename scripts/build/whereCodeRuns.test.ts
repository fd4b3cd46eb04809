/*
 * Checks the process rules with two tables of importing file and specifier. Both are plain strings
 * and the verdict depends on nothing else, so the files needn't exist. Allowed pairs must give
 * undefined and refused ones a message with the listed reason, so that a pair refused for the
 * wrong reason fails too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { findProcessViolation } from "./whereCodeRuns.ts";

/**
 * The stylesheet passes because only .ts and .tsx targets are held to a process. jotai/vanilla
 * passes in the main process although plain jotai counts as a page package.
 */
const ALLOWED: [file: string, specifier: string][] = [
  ["src/app/start.ts", "../lang/urls.shared.ts"],
  ["src/app/start.ts", "node:fs"],
  ["src/app/start.ts", "jotai/vanilla"],
  ["src/lang/urls.shared.ts", "zod"],
  ["src/pages/rootWindow/rootWindow.bridge.ts", "electron"],
  ["src/pages/rootWindow/rootWindow.bridge.ts", "../../ipc/workspaceCalls.bridge.ts"],
  ["src/pages/rootWindow/rootWindow.tsx", "react-dom/client"],
  ["src/pages/rootWindow/rootWindow.tsx", "./rootWindow.css"],
];

const REFUSED: [file: string, specifier: string, reason: string][] = [
  ["src/lang/urls.shared.ts", "node:url", "only the main process has"],
  ["src/lang/urls.shared.ts", "path", "only the main process has"],
  ["src/lang/urls.shared.ts", "jotai", "isn't known to run anywhere"],
  ["src/lang/urls.shared.ts", "../app/start.ts", "runs in the main process"],
  ["src/app/start.ts", "react", "only pages have"],
  ["src/app/start.ts", "../pages/rootWindow/sideBar.tsx", "runs in a page"],
  ["src/app/start.ts", "./start.test.ts", "is not part of the application"],
  ["src/app/start.ts", "../../runtime/settings.ts", "is not part of the application"],
  ["src/pages/rootWindow/rootWindow.tsx", "electron", "only the main process and bridge scripts have"],
  ["src/pages/rootWindow/rootWindow.tsx", "./rootWindow.bridge.ts", "is a page's bridge script"],
  ["src/pages/rootWindow/rootWindow.bridge.ts", "node:fs", "only the main process has"],
  ["src/pages/rootWindow/rootWindow.bridge.ts", "../../store/actionBus.ts", "runs in the main process"],
];

test("allows imports that are available in the importing file's process", () => {
  for (const [file, imported] of ALLOWED) {
    assert.equal(findProcessViolation(file, imported), undefined, `${file} may import ${imported}`);
  }
});

test("refuses an import that is not available in the file's process, and says why", () => {
  for (const [file, imported, reason] of REFUSED) {
    // A missing violation becomes an empty string, so that it fails as a mismatch with the pair in
    // the message. The reason is compiled as a pattern, so special characters in a new entry need
    // escaping.
    assert.match(
      findProcessViolation(file, imported) ?? "",
      new RegExp(reason),
      `${file} imports ${imported}`,
    );
  }
});

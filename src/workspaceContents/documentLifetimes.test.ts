import assert from "node:assert/strict";
import { test } from "node:test";
import type { WebContents } from "electron";
import {
  captureWorkspaceDocumentLifetime,
  captureWorkspacePermissionLifetime,
  invalidateAllWorkspacePermissions,
  invalidateWorkspaceDocumentPermissions,
} from "./documentLifetimes.ts";

function createPage() {
  const page = { destroyed: false, isDestroyed: () => page.destroyed };
  return page as typeof page & WebContents;
}

test("a check ends with the page's document, and with that one alone", () => {
  const page = createPage();
  const other = captureWorkspaceDocumentLifetime(createPage());
  const before = captureWorkspacePermissionLifetime(page);
  invalidateWorkspaceDocumentPermissions(page);
  const after = captureWorkspacePermissionLifetime(page);
  assert.deepEqual([before(), after(), other()], [false, true, true]);
  page.destroyed = true;
  assert.deepEqual([before(), after(), other()], [false, false, true]);
});

test("withdrawing all grants leaves the documents as they are", () => {
  const page = createPage();
  const hasSameDocument = captureWorkspaceDocumentLifetime(page);
  const mayStillBeGranted = captureWorkspacePermissionLifetime(page);
  invalidateAllWorkspacePermissions();
  assert.deepEqual([hasSameDocument(), mayStillBeGranted()], [true, false]);
});

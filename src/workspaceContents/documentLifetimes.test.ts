/*
 * Checks what ends a captured lifetime: a change to the page's own document, its destruction or,
 * for permission lifetimes, an app-wide invalidation.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { WebContents } from "electron";
import {
  captureWorkspaceDocumentLifetime,
  captureWorkspacePermissionLifetime,
  invalidateAllWorkspacePermissions,
  invalidateWorkspaceDocumentPermissions,
} from "./documentLifetimes.ts";

/**
 * `isDestroyed` reads the field when called, so a test can destroy the page after capturing its
 * lifetime.
 */
function createPage() {
  const page = { destroyed: false, isDestroyed: () => page.destroyed };
  return page as typeof page & WebContents;
}

test("a lifetime ends when its own page's document is replaced or destroyed", () => {
  const page = createPage();
  const other = captureWorkspaceDocumentLifetime(createPage());
  const before = captureWorkspacePermissionLifetime(page);
  // Raises this page's generation from 0 to 1. `before` holds 0 and stays false, while `after` is
  // captured at 1.
  invalidateWorkspaceDocumentPermissions(page);
  const after = captureWorkspacePermissionLifetime(page);
  assert.deepEqual([before(), after(), other()], [false, true, true]);
  page.destroyed = true;
  assert.deepEqual([before(), after(), other()], [false, false, true]);
});

test("invalidating all permissions does not end document lifetimes", () => {
  const page = createPage();
  const hasSameDocument = captureWorkspaceDocumentLifetime(page);
  const mayStillBeGranted = captureWorkspacePermissionLifetime(page);
  // Raises the counter shared by all pages, which document lifetimes don't compare.
  invalidateAllWorkspacePermissions();
  assert.deepEqual([hasSameDocument(), mayStillBeGranted()], [true, false]);
});

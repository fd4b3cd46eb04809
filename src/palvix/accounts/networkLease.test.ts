/*
 * Checks when a page's network lease ends, using a bare event emitter in place of a real page. The
 * partition list stays empty, so the tests observe only who holds the suspension.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { WebContents } from "electron";
import { useNewProfile } from "../../testing/testLaunch.ts";
import { isWorkspaceNetworkSuspendedBy } from "../partitions/networkSuspension.ts";
import { changeNetworkLease } from "./networkLease.ts";

const createPage = () =>
  Object.assign(new EventEmitter(), { isDestroyed: () => false, isCrashed: () => false });

const change = (page: EventEmitter, owner: string, suspended: boolean) =>
  changeNetworkLease(page as WebContents, { owner, suspended, partitions: [] });

test("the lease ends with the document that holds it, and not before", async (t) => {
  useNewProfile(t);
  // Each of these events must end the lease on its own, so each gets a new page.
  for (const event of ["render-process-gone", "destroyed", "did-start-navigation"]) {
    const page = createPage();
    await change(page, "earlier", true);
    await change(page, "owner", true);
    // The page's lease has passed to "owner", so a late resume from "earlier" must leave it alone.
    await change(page, "earlier", false);
    page.emit("did-start-navigation", { isMainFrame: true, isSameDocument: true });
    page.emit("did-start-navigation", { isMainFrame: false, isSameDocument: false });
    assert.ok(isWorkspaceNetworkSuspendedBy("owner"), event);
    page.emit(event, { isMainFrame: true, isSameDocument: false });
    // The empty list of event names shows that the listeners went with the lease.
    assert.deepEqual([isWorkspaceNetworkSuspendedBy("owner"), page.eventNames()], [false, []], event);
  }
});

test("a page that has already crashed cannot take the lease", async () => {
  await change(Object.assign(createPage(), { isCrashed: () => true }), "owner", true);
  assert.equal(isWorkspaceNetworkSuspendedBy("owner"), false);
});

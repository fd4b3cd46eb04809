import assert from "node:assert/strict";
import { test } from "node:test";
import { buildWorkspaceNavigationState, isWorkspaceAuthSurfaceNavigation } from "./authSurfaces.shared.ts";
import type { Server } from "./server.shared.ts";

const url = "https://acme.palvix.test/";

test("recognises sign-in pages by whole path segments, ignoring case", () => {
  for (const path of ["LOGIN/", "accounts/7?x=1", "workspace/select#top"]) {
    assert.equal(isWorkspaceAuthSurfaceNavigation(url + path), true, path);
  }
  for (const other of [`${url}logins`, `${url}workspace`, `${url}chat/login`, "/login", "", undefined]) {
    assert.equal(isWorkspaceAuthSurfaceNavigation(other), false, other);
  }
});

test("a workspace reopens on its last page only if that page still belongs to its session", () => {
  const server: Server = { url, partition: "persist:a", lastPath: `${url}chat/1` };
  const input = {
    bootstrapAuthUrl: "bootstrap",
    canonicalUrl: url,
    workspaceChatUrl: url,
    workspacePartition: "persist:a",
  };
  const open = (change: Partial<Server>) =>
    buildWorkspaceNavigationState({ ...input, existingServer: { ...server, ...change } });
  assert.deepEqual(open({}), { lastPath: server.lastPath });
  const lastPaths = [undefined, url, `${url}login`, "https://other.palvix.test/chat/1"];
  for (const change of [
    { partition: "persist:b" },
    { userLoggedIn: false },
    ...lastPaths.map((lastPath) => ({ lastPath })),
  ]) {
    assert.deepEqual(open(change), { lastPath: "bootstrap" }, JSON.stringify(change));
  }
});

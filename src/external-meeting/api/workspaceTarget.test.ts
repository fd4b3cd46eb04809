/*
 * Checks which workspace and server a meeting is assigned to, given the known servers, the
 * workspaces and an optional reference. Fixtures named by one label go through `resolve`, which
 * puts them into a state and calls the resolver. The view that the window shows is not part of
 * that state: the resolver reads it from the global store, so tests set it there before they
 * resolve. The last test covers the identity that is derived from a resolved target.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import type { Server } from "../../servers/server.shared.ts";
import { setCurrentViewState } from "../../state/settings/currentView.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { areWorkspaceIdentitiesEqual, getWorkspaceIdentity } from "./workspaceIdentity.ts";
import { resolveExternalMeetingWorkspaceTarget } from "./workspaceTarget.ts";

const ROOT = "palvix.test";

const createServer = (label: string, fields: Partial<Server> = {}): Server => ({
  id: label,
  url: `https://${label}.${ROOT}/`,
  partition: `persist:${label}`,
  accountUserHash: "ada",
  ...fields,
});

/**
 * Shares its id, partition, account and chat URL with the server made from the same label, so the
 * two match unless `fields` sets them apart.
 */
const createWorkspace = (label: string, fields: Partial<WorkspaceEntry> = {}): WorkspaceEntry => ({
  serverId: label,
  partition: `persist:${label}`,
  subdomain: label,
  workspaceName: label,
  chatUsername: "",
  chatUserId: "",
  domain: ROOT,
  serverUrl: ROOT,
  chatUrl: `https://${label}.${ROOT}/`,
  displayUrl: `https://${label}.${ROOT}/`,
  logoUrl: "",
  primaryColor: "",
  accountEmail: "",
  accountUserHash: "ada",
  workspaceId: 1,
  workspaceUserId: 0,
  unreadCount: 0,
  isOwner: false,
  ...fields,
});

function resolve(
  { servers = [], workspaces = [] }: { servers?: Server[]; workspaces?: WorkspaceEntry[] },
  preferred?: string,
) {
  const state = { servers, palvix: { ...getState().palvix, workspaces, rootDomain: ROOT } };
  return resolveExternalMeetingWorkspaceTarget(state, preferred);
}

// The view outlives a test in the store. This value means that no workspace is shown, so a test
// that needs one has to set it.
beforeEach(() => setCurrentViewState("add-new-server"));

/**
 * `assert.equal` compares these by reference, so the resolver has to return the very entry that it
 * was given.
 */
const ACME = createWorkspace("acme");
const BETA = createWorkspace("beta");
const BOTH = { servers: [createServer("acme"), createServer("beta")], workspaces: [ACME, BETA] };

test("prefers the requested workspace to the one that the window shows", () => {
  setCurrentViewState({ url: "acme" });
  assert.equal(resolve(BOTH)?.workspace, ACME);
  for (const reference of ["beta", `https://BETA.${ROOT}`]) {
    const target = resolve(BOTH, reference);
    assert.deepEqual([target?.workspace, target?.serverId], [BETA, "beta"], reference);
  }
});

test("never replaces a requested workspace with another", () => {
  setCurrentViewState({ url: "acme" });
  // Matches no server and no workspace. The shown "acme" must not step in.
  assert.equal(resolve(BOTH, "gone"), undefined);
  // Gamma has a server but no workspace entry, so its workspace is derived from the server: the
  // title becomes the name, and the user id 3 becomes part of `serverId`.
  const servers = [...BOTH.servers, createServer("gamma", { title: "Gamma", workspaceUserId: 3 })];
  const target = resolve({ ...BOTH, servers }, "gamma");
  assert.deepEqual(
    { ...target?.workspace },
    createWorkspace("gamma", {
      serverId: `palvix:workspace-user:3:gamma.${ROOT}`,
      workspaceName: "Gamma",
      serverUrl: `gamma.${ROOT}`,
      workspaceId: 0,
      workspaceUserId: 3,
    }),
  );
});

test("matches a server only to workspaces of its own account", () => {
  const theirs = createWorkspace("acme", { accountUserHash: "bob", partition: "persist:bob" });
  // Both workspaces have this URL. Only the account filter leaves a single match; with two,
  // neither entry would be chosen.
  const server = createServer("other", {
    url: ACME.chatUrl,
    accountUserHash: "bob",
    partition: "persist:bob",
  });
  setCurrentViewState({ url: "other" });
  assert.equal(resolve({ servers: [server], workspaces: [ACME, theirs] })?.workspace, theirs);
});

test("with nothing selected, uses the only workspace there is", () => {
  assert.equal(resolve(BOTH), undefined);
  assert.equal(resolve({ servers: [createServer("beta")] })?.serverId, "beta");
  const workspaces = [ACME];
  assert.equal(resolve({ ...BOTH, workspaces })?.server, BOTH.servers[0]);
  assert.equal(resolve({ workspaces }), undefined);
});

test("uses a selected workspace that has no server of its own", () => {
  // With no server to find, one is built from the workspace, and its URL is the workspace's
  // `chatUrl`.
  const target = resolve({ workspaces: [ACME, BETA] }, "beta");
  assert.deepEqual([target?.workspace, target?.server.url], [BETA, BETA.chatUrl]);
});

test("an identity needs a partition and an account on which both records agree", () => {
  const server = createServer("acme");
  const identity = getWorkspaceIdentity({ workspace: ACME, server, serverId: "acme" });
  assert.deepEqual(identity, { serverId: "acme", partition: "persist:acme", accountUserHash: "ada" });
  // A value that only one record has is no disagreement: the workspace's "ada" still counts.
  const withoutAccount = createServer("acme", { accountUserHash: undefined });
  const same = getWorkspaceIdentity({ workspace: ACME, server: withoutAccount, serverId: "acme" });
  assert.ok(areWorkspaceIdentitiesEqual(identity!, same!));
  for (const other of [{ partition: "persist:other" }, { accountUserHash: "bob" }]) {
    const target = { workspace: ACME, server: createServer("acme", other), serverId: "acme" };
    assert.equal(getWorkspaceIdentity(target), undefined);
  }
  // Now neither record names an account, so there is no identity.
  const anonymous = createWorkspace("acme", { accountUserHash: "" });
  assert.equal(
    getWorkspaceIdentity({ workspace: anonymous, server: withoutAccount, serverId: "acme" }),
    undefined,
  );
});

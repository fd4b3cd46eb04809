/*
 * Serves two account pages, and the two endpoints that read and change what such pages deal with.
 * `getVisitor` returns the fields that the settings page has empty slots for, and
 * `createWorkspace` takes the one field of the creation form. Both endpoints resolve the browser
 * session first, and go no further without one.
 */
import * as z from "zod/mini";
import type { Authority, Endpoint } from "../authority/authority.ts";
import { createSuccess, parseJsonBody, Refusal } from "../authority/refusal.ts";
import { workspaceUrl } from "../workspaces.ts";
import { createCardPage, html } from "./html.ts";

/*
 * The application fetches these documents without a cookie to warm its cache, so they hold nothing of an
 * account. Their script asks for it, and goes to /login if there is none.
 */

export const showCreateWorkspace: Endpoint = () =>
  createCardPage({
    title: "Create a workspace",
    script: "accountForms.js",
    content: html`<div id="account" hidden>
      <p>It will belong to <b data-shows="email"></b>.</p>
      <form class="row">
        <input name="name" aria-label="Workspace name" placeholder="Your team" maxlength="60" required>
        <button class="primary">Create</button>
      </form>
    </div>
    <p role="status"></p>`,
  });

export const showAccountSettings: Endpoint = () =>
  createCardPage({
    title: "Account settings",
    script: "accountForms.js",
    content: html`<div id="account" hidden>
      <dl>
        <dt>Name</dt><dd data-shows="name"></dd>
        <dt>E-mail</dt><dd data-shows="email"></dd>
        <dt>Workspaces</dt><dd data-shows="workspaces"></dd>
      </dl>
      <a class="quiet" href="/login">Sign in as someone else</a>
    </div>
    <p role="status"></p>`,
  });

/**
 * Throws when there is no session, so callers can use the result without a check of their own.
 */
async function requireVisitor({ browserSessions }: Authority, root: string, request: Request) {
  const session = await browserSessions.identify(root, request);
  if (!session) throw new Refusal(401, "REFRESH_TOKEN_NOT_DEFINED", "Nobody is signed in");
  return session;
}

export const getVisitor: Endpoint = async (authority, request, { root }) => {
  const { name, email, userHash } = (await requireVisitor(authority, root, request)).user;
  const names = authority.directory.listMemberships(userHash).map(({ workspace }) => workspace.name);
  // `workspaces` is a text for display, not a list. Two names give "Larkspur, Tidewater", and no
  // names give an empty string, which `||` replaces.
  return createSuccess({ name, email, workspaces: names.join(", ") || "None yet" });
};

/**
 * The name is trimmed before it is measured, so 60 characters with spaces around them pass. Any
 * other key in the body is refused.
 */
const newWorkspaceSchema = z.strictObject({ name: z.string().check(z.trim(), z.maxLength(60)) });

export const createWorkspace: Endpoint = async (authority, request, { root }) => {
  const { directory } = authority;
  const { userHash, nativeSessionId } = await requireVisitor(authority, root, request);
  const { name } = await parseJsonBody(newWorkspaceSchema, request);
  // Every run of ASCII letters and digits becomes one part of the label, and everything else
  // merely separates: "Ana's Team 2" becomes "ana-s-team-2".
  const label = (name.toLowerCase().match(/[a-z0-9]+/g) ?? []).join("-");
  if (!directory.isLabelAvailable(label))
    throw new Refusal(409, "WORKSPACE_NAME_UNAVAILABLE", "That name is not available. Try another one.");
  // Nothing is awaited between the check above and these two calls, so no other request can take
  // the label in between.
  const workspace = directory.putWorkspace({ label, name });
  directory.addMembership({ userHash, label, isOwner: true });
  // A browser has no session on the new origin. The application takes the navigation over and hands one off.
  return createSuccess({ url: nativeSessionId && workspaceUrl(workspace, root) });
};

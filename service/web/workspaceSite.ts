/*
 * Answers the requests for a workspace's own host, in an order that matters. It first checks that
 * the host belongs to a known workspace, then serves what needs no session: static files, the
 * shell, the redirect to the home authority and the sign-in page. Only then does it identify the
 * member and render the application, with the member's contents embedded as JSON for the page's
 * script.
 */
import { APP_HANDLER, CALLBACK_PAGE } from "../authority/appSignIn.ts";
import type { Authority, Endpoint } from "../authority/authority.ts";
import { Refusal } from "../authority/refusal.ts";
import { getWorkspaceAuthority } from "../environments.ts";
import type { Member } from "../notifier/member.ts";
import type { WorkspacePage } from "../sampleContent.ts";
import { type WorkspaceProfile, workspaceUrl } from "../workspaces.ts";
import { createCardPage, createDocument, createRedirect, Html, html } from "./html.ts";
import { getMemberContents } from "./memberContents.ts";
import { PROVIDERS } from "./signInPages.ts";
import { serveStaticFile } from "./staticFiles.ts";

/**
 * The first path segments that the application knows; the empty one stands for the root path.
 */
const MODULES = ["", "dashboard", "inbox", "chats", "meetings", "documents", "settings", "playground"];

/** The document that a client may cache for all workspaces, so it holds nothing of an account. */
const SHELL_PATH = "/start";
/**
 * Replacing the location, instead of assigning it, keeps the shell out of the browser's history.
 */
const SHELL_DOCUMENT = html`<html lang="en"><title>Palvix</title><script>location.replace("/")</script></html>`;

function renderApplication(authority: Authority, root: string, member: Member) {
  const { workspace, user } = member;
  // The Set lists a workspace once even if the user has several memberships in it. The current
  // workspace is excluded by identity, so both sides must be the same profile object.
  const page: WorkspacePage = {
    label: workspace.label,
    name: workspace.name,
    userHash: user.userHash,
    contents: getMemberContents(authority, member),
    otherWorkspaces: [...new Set(authority.members.list(user.userHash).map((one) => one.workspace))]
      .filter((other) => other !== workspace)
      .map(({ label, name }) => ({ label, name, url: workspaceUrl({ label }, root) })),
  };
  // Escaping "<" keeps a "</script>" inside the data from ending the script element, and
  // JSON.parse restores the character. The Html wrapper passes the text to the template as
  // finished markup.
  const data = new Html(JSON.stringify(page).replaceAll("<", "\\u003c"));
  return html`<html lang="en" style="--brand: ${workspace.color}">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <meta name="color-scheme" content="light dark">
    <title>${workspace.name}</title>
    <link rel="icon" href="/assets/logo.svg">
    <link rel="stylesheet" href="/assets/workspace.css">
    <script type="application/json" id="page">${data}</script>
    <script type="module" src="/assets/workspace.js"></script>
  </head>
  <body></body>
</html>`;
}

/** The buttons open windows that the desktop application recognises, refuses and signs in for itself. */
function createLoginPage({ name, label }: WorkspaceProfile, origin: string): Response {
  const callback = { app: "true", app_handler: APP_HANDLER, guest: "false", redirectURL: CALLBACK_PAGE };
  // This address has a query of its own, and the next line encodes it again as a single value, so
  // its "&" and "=" do not mix with the outer parameters.
  const redirect_url = `${origin}${CALLBACK_PAGE}?${new URLSearchParams(callback)}`;
  const query = String(new URLSearchParams({ isGuest: "false", redirect_url, subdomain: label }));
  // The buttons belong to no form; each carries its address in a data attribute for the page's
  // script.
  const buttons = [...PROVIDERS].map(
    ([provider, providerName]) =>
      html`<button id="${provider}" data-url="/api/v1/oauth/${provider}?${query}">Continue with ${providerName}</button>`,
  );
  return createCardPage({
    title: `Sign in to ${name}`,
    logo: "logo.svg",
    script: "workspaceLogin.js",
    content: html`<p>Your session has ended.</p><div class="choices">${buttons}</div>`,
  });
}

/** Serves a workspace's web application to its members, and its static files and sign-in page to anyone. */
export const serveWorkspace: Endpoint = async (authority, request, host) => {
  const { origin, pathname, search } = new URL(request.url);
  const workspace = authority.directory.findWorkspace(host.label);
  const home = workspace && getWorkspaceAuthority(workspace, host.root);
  // A workspace answers under its home authority and under the environment's root; any other
  // combination is a 404.
  if (!workspace || (host.authority !== home && host.authority !== host.root))
    return new Response(`The local Palvix service has no site for ${origin}.\n`, { status: 404 });

  // Static files come before the session check because the sign-in page needs its logo, styles and
  // script too. The workspace itself serves as the logo.
  const file = await serveStaticFile(pathname, workspace);
  if (file) return file;
  if (pathname === SHELL_PATH) return createDocument(SHELL_DOCUMENT, { caching: "no-cache" });
  // API paths that reach this point get a refusal, not a redirect to a page that a script could
  // not use.
  if (pathname.startsWith("/api/")) throw new Refusal(404, "NOT_FOUND", "A workspace has no such endpoint");
  // The host is the root here, while the workspace lives elsewhere. Since workspaceUrl ends in a
  // slash, the path loses its first one: "/inbox/7?a=1" becomes "inbox/7?a=1" after the new
  // origin.
  if (host.authority !== home)
    return createRedirect(workspaceUrl(workspace, home) + pathname.slice(1) + search);
  // This must precede the session check, or a visitor without a session would be redirected to
  // "/login" endlessly.
  if (pathname === "/login") return createLoginPage(workspace, origin);

  // Someone without a session or membership is sent to the sign-in page here, whereas
  // identifyVisitor would throw a 401.
  const session = await authority.browserSessions.identify(host.root, request);
  const member = session && authority.members.find(session.user.userHash, host);
  if (!member) return createRedirect("/login");
  // "/inbox/7" is judged by "inbox" alone. An unknown module gets status 404 but still the whole
  // application.
  const status = MODULES.includes(pathname.split("/")[1] ?? "") ? 200 : 404;
  const application = renderApplication(authority, host.root, member);
  // The document contains the member's own contents, so shared caches must not store it.
  return createDocument(application, { status, caching: "private, no-cache" });
};

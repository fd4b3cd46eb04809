/*
 * Serves the sign-in pages and turns the user's choice into either a code for the desktop
 * application or a session cookie for the authority's own pages. For the application, a provider
 * or e-mail page renders the chooser, whose form posts to the callback page with the sign-in
 * parameters in its query. The handler of that form reads them back, issues a code or passes on an
 * error, and returns to the application by a loopback address or an app link. The web login shares
 * only the account buttons and ends in a redirect that sets the cookie.
 */
import {
  APP_HANDLER,
  CALLBACK_PAGE,
  issueAppSignInCode,
  parseProviderStart,
  parseSignInParameters,
  readLoopback,
  type SignInParameters,
} from "../authority/appSignIn.ts";
import type { Endpoint } from "../authority/authority.ts";
import { Refusal } from "../authority/refusal.ts";
import { findUser, USERS, type User } from "../users.ts";
import { createCardPage, createRedirect, type Html, html } from "./html.ts";

/**
 * The keys are also the last path segment of a provider's sign-in address, from which the page
 * title is looked up.
 */
export const PROVIDERS: ReadonlyMap<string, string> = new Map([
  ["google", "Google"],
  ["microsoft", "Microsoft"],
  ["apple", "Apple"],
]);

/** The errors that a callback can carry, with the label of the button that causes each. */
const CALLBACK_ERRORS: ReadonlyMap<string, string> = new Map([
  ["access_denied", "Cancel"],
  ["oauth_provider_error", "Let the provider fail"],
  ["oauth_link_requires_signin", "Use an account that is not linked"],
]);

/**
 * The initials keep the first letter of each word, so "Ada Byron" gives "AB". Consecutive user ids
 * lie 110 degrees of hue apart.
 */
function renderAccount({ userId, userHash, name, email }: User): Html {
  const initials = name.replace(/(\w)\w*\s?/g, "$1");
  return html`<button class="account" name="account" value="${userHash}">
    <i style="--hue: ${String(userId * 110)}" aria-hidden="true">${initials}</i><b>${name}</b><small>${email}</small>
  </button>`;
}

/**
 * Rendered once when the module loads, because the list of users is constant. Clicking a button
 * submits the user's hash as "account".
 */
const ACCOUNT_BUTTONS = html`<div class="choices">${USERS.map(renderAccount)}</div>`;

/**
 * The error must be a key of CALLBACK_ERRORS, which holds because the chooser maps over those
 * keys.
 */
const renderErrorButton = (error: string) =>
  html`<button class="quiet" name="error" value="${error}">${CALLBACK_ERRORS.get(error)!}</button>`;

/**
 * The lead is a function of the action address, so that the e-mail page can put a second form in
 * it that posts to the same place.
 */
function createChooser(
  title: string,
  parameters: SignInParameters,
  lead: (action: string) => Html,
): Response {
  // The parameters travel in the address of the form, so nothing has to be remembered between
  // showing the page and receiving the choice.
  const action = `${CALLBACK_PAGE}?${new URLSearchParams(parameters)}`;
  // The order of CALLBACK_ERRORS matters: its first entry becomes the visible cancel button, and
  // the others go into the collapsed details.
  const [cancel, ...failures] = [...CALLBACK_ERRORS.keys()].map(renderErrorButton);
  const linked = USERS.map(
    ({ userHash, name }) =>
      html`<label><input type="checkbox" name="linked" value="${userHash}">${name}</label>`,
  );
  // A browser submits the name and value of the clicked button only, so this form sends either an
  // account or an error, together with the ticked linked accounts.
  const content = html`${lead(action)}
    <form method="post" action="${action}">
      ${ACCOUNT_BUTTONS}
      <details>
        <summary>More ways to try this</summary>
        <fieldset><legend>Also sign in, as linked accounts</legend>${linked}</fieldset>
        ${failures}
      </details>
      ${cancel!}
    </form>`;
  return createCardPage({ title, content });
}

export const showProviderPage: Endpoint = (_authority, request, { root }) => {
  const url = new URL(request.url);
  const title = `Sign in with ${PROVIDERS.get(url.pathname.split("/").at(-1)!)}`;
  const lead = () => html`<p>Choose an account to continue to Zorbel.</p>`;
  return createChooser(title, parseProviderStart(url, root), lead);
};

/**
 * A problem takes the place of the usual hint, so the same page serves the first visit and a
 * failed attempt.
 */
const createEmailPage = (parameters: SignInParameters, problem?: string) =>
  createChooser(
    "Sign in with e-mail",
    parameters,
    (action) => html`<form method="post" action="${action}" class="row">
      <input name="email" type="email" aria-label="E-mail" placeholder="${USERS[0]!.email}" required autofocus>
      <button class="primary">Continue</button>
    </form>
    <p role="status">${problem ?? "Or use the passkey of one of these accounts."}</p>`,
  );

export const showEmailPage: Endpoint = (_authority, { url }) =>
  createEmailPage(parseSignInParameters(new URL(url)));

/** Hands the callback to the application, by the road that the state names. */
function returnToApplication(
  request: Request,
  callback: Record<string, string> & { state: string },
): Response {
  // Both roads carry the same fields: the app link in its fragment, the loopback address in its
  // query.
  const query = new URLSearchParams(callback);
  const appLink = `${APP_HANDLER}auth-callback#${query}`;
  // When the state names no loopback server, this is empty and the app link is the remaining road.
  const loopback = readLoopback(callback.state);
  const loopbackUrl = loopback && `${loopback.url}?${query}`;
  // A script on a plain-http page would send an origin that the loopback server must refuse.
  if (request.url.startsWith("http:")) return createRedirect(loopbackUrl ?? appLink, 303);
  // Otherwise the page gives its script both addresses and the key fingerprint as attributes of a
  // link that starts hidden. Without a loopback server, those two attributes are empty.
  return createCardPage({
    title: "Returning to Zorbel…",
    script: "returnToApp.js",
    content: html`<p role="status"></p>
      <a class="primary" href="${appLink}" data-loopback="${loopbackUrl ?? ""}"
        data-fingerprint="${loopback?.keyFingerprint ?? ""}" hidden>Open Zorbel</a>`,
  });
}

/** Takes the user's choice from one of the pages above. */
export const finishSignIn: Endpoint = async (authority, request, { root }) => {
  const parameters = parseSignInParameters(new URL(request.url));
  const { state } = parameters;
  const form = new URLSearchParams(await request.text());
  const error = form.get("error") ?? "";
  // Only the listed errors are handed back. Any other value is ignored, and the form is treated as
  // a choice of account.
  if (CALLBACK_ERRORS.has(error)) return returnToApplication(request, { error, state });

  // The typed address is trimmed and lowercased before the comparison, so the addresses in USERS
  // must be in lower case to match. It counts only if no account button was used.
  const typed = form.get("email")?.trim().toLowerCase();
  const user = findUser(form.get("account")) ?? USERS.find(({ email }) => email === typed);
  if (!user) return createEmailPage(parameters, "Nobody has that address. Choose one of these accounts.");
  // Filtering USERS, instead of taking the submitted hashes, drops unknown and repeated ones and
  // keeps the chosen user from appearing twice. That user stays first in the list of hashes.
  const linked = USERS.filter((other) => other !== user && form.getAll("linked").includes(other.userHash));
  const userHashes = [user, ...linked].map(({ userHash }) => userHash);
  const app_auth_code = issueAppSignInCode(authority, { root, parameters, userHashes });
  return returnToApplication(request, { app_auth_code, app_pkce: "1", state });
};

/** The sign-in for the authority's own pages, which involves no application. */
export const showWebLogin: Endpoint = () =>
  createCardPage({
    title: "Sign in to Palvix",
    content: html`<p>Choose an account.</p><form method="post">${ACCOUNT_BUTTONS}</form>`,
  });

/**
 * The form has no action, so it posts to the address of the page itself and the "next" parameter
 * of the query survives.
 */
export const finishWebLogin: Endpoint = async ({ browserSessions }, request, { root }) => {
  const { origin, searchParams } = new URL(request.url);
  const user = findUser(new URLSearchParams(await request.text()).get("account"));
  if (!user) throw new Refusal(400, "INVALID_REQUEST", "There is no such account");
  const next = searchParams.get("next") ?? "";
  const response = createRedirect(/^(\/[\w-]+)+$/.test(next) ? next : "/settings/account", 303);
  response.headers.set("set-cookie", await browserSessions.create(root, { userHash: user.userHash, origin }));
  return response;
};

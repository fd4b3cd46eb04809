/*
 * Picks the endpoint for a request to the authority or to a workspace, runs it, and turns what it
 * throws into a response. A host with a label goes to the workspace endpoints, a host without one
 * to the authority's tables, with static files as the last resort. Requests other than GET run one
 * after another, whereas a GET starts at once.
 */
import { CALLBACK_PAGE, exchangeAppSignInCode } from "./authority/appSignIn.ts";
import { type Authority, type Endpoint, recordRefusal } from "./authority/authority.ts";
import { exchangeHandoff, mintRootHandoff, mintWorkspaceHandoff } from "./authority/handoffApi.ts";
import { nativeLogout } from "./authority/nativeLogout.ts";
import { createFailure, Refusal } from "./authority/refusal.ts";
import { bootstrap, getKeySet, refreshSession } from "./authority/sessionApi.ts";
import { CLIP_API } from "./clips/clipApi.ts";
import type { ServedHost } from "./environments.ts";
import { MEETING_API } from "./meetings/meetingApi.ts";
import { NOTIFIER_API } from "./notifier/notifierApi.ts";
import { createRouteFinder, type Route } from "./routes.ts";
import { createWorkspace, getVisitor, showAccountSettings, showCreateWorkspace } from "./web/accountSite.ts";
import { createCardPage, html } from "./web/html.ts";
import { MEMBER_API } from "./web/memberApi.ts";
import {
  finishSignIn,
  finishWebLogin,
  PROVIDERS,
  showEmailPage,
  showProviderPage,
  showWebLogin,
} from "./web/signInPages.ts";
import { serveStaticFile } from "./web/staticFiles.ts";
import { serveWorkspace } from "./web/workspaceSite.ts";

export type Site = (request: Request) => Response | Promise<Response>;

/** The endpoints that the application's main process calls. */
export const API_PATHS = {
  keySet: "/.well-known/jwks.json",
  exchange: "/api/v1/oauth/app-auth-session/exchange",
  refresh: "/api/v1/oauth/token",
  bootstrap: "/api/v1/user/bootstrap",
  logout: "/api/v1/auth/native-logout",
  rootMint: "/api/v1/auth/root-handoff-token",
  workspaceMint: "/api/v1/auth/workspace-handoff-token",
  handoffExchange: "/api/v1/auth/workspace-handoff-token/exchange",
} as const;

/** Endpoints by method and path. */
type Routes = Readonly<Record<string, Endpoint>>;

/**
 * The keys must have the exact form that `findRoute` builds, which is the method, one space and
 * the path without its query.
 */
const AUTHORITY_API: Routes = {
  [`GET ${API_PATHS.keySet}`]: getKeySet,
  [`POST ${API_PATHS.exchange}`]: exchangeAppSignInCode,
  [`POST ${API_PATHS.refresh}`]: refreshSession,
  [`GET ${API_PATHS.bootstrap}`]: bootstrap,
  [`POST ${API_PATHS.logout}`]: nativeLogout,
  [`POST ${API_PATHS.rootMint}`]: mintRootHandoff,
  [`POST ${API_PATHS.handoffExchange}`]: exchangeHandoff,
};

/**
 * The handoff exchange is here as well as in the authority's table, but minting a workspace
 * handoff is possible on a workspace host only.
 */
const findWorkspaceEndpoint = createRouteFinder<Endpoint>({
  [`POST ${API_PATHS.workspaceMint}`]: mintWorkspaceHandoff,
  [`POST ${API_PATHS.handoffExchange}`]: exchangeHandoff,
  ...NOTIFIER_API,
  ...MEETING_API,
  ...MEMBER_API,
  ...CLIP_API,
});

/** The authority's routes for browsers. Only these are also served over plain http. */
const AUTHORITY_PAGES: Routes = {
  ...Object.fromEntries([...PROVIDERS.keys()].map((name) => [`GET /api/v1/oauth/${name}`, showProviderPage])),
  "GET /check-email": showEmailPage,
  [`GET ${CALLBACK_PAGE}`]: showEmailPage,
  [`POST ${CALLBACK_PAGE}`]: finishSignIn,
  "GET /login": showWebLogin,
  "POST /login": finishWebLogin,
  "GET /workspace/create": showCreateWorkspace,
  "GET /settings/account": showAccountSettings,
  "GET /api/v1/web/visitor": getVisitor,
  "POST /api/v1/web/workspaces": createWorkspace,
};

/**
 * Throws its refusal instead of returning a response, so that `respond` records it and chooses
 * between the two forms of failure.
 */
const serveOtherPath: Endpoint = async (_authority, { url }) => {
  const file = await serveStaticFile(new URL(url).pathname);
  if (!file) throw new Refusal(404, "NOT_FOUND", "There is nothing at this address");
  return file;
};

function findRoute(request: Request, { label }: ServedHost): Route<Endpoint> {
  // A path that no workspace endpoint claims is left to `serveWorkspace`, so the static fallback
  // below is for the authority alone.
  if (label !== undefined)
    return findWorkspaceEndpoint(request) ?? { endpoint: serveWorkspace, parameters: {} };
  const { protocol, pathname } = new URL(request.url);
  const route = `${request.method} ${pathname}`;
  // Pages match under either protocol, API entries only under https. A plain http request for the
  // bootstrap path therefore finds no endpoint and goes to `serveOtherPath`, which answers 404
  // unless a static file has that path.
  const endpoint = AUTHORITY_PAGES[route] ?? (protocol === "https:" ? AUTHORITY_API[route] : undefined);
  return { endpoint: endpoint ?? serveOtherPath, parameters: {} };
}

export type Router = (request: Request, host: ServedHost) => Promise<Response>;

/** Returns the handler for the authorities and all workspaces. `save` is called before each response. */
export function createRouter(authority: Authority, save: () => void): Router {
  async function respond(request: Request, host: ServedHost): Promise<Response> {
    try {
      const { endpoint, parameters } = findRoute(request, host);
      // The `await` matters. Without it, a rejected promise would bypass the `catch`, and `save`
      // would run before an asynchronous endpoint had finished.
      return await endpoint(authority, request, host, parameters);
    } catch (error) {
      const refusal = recordRefusal(authority, request.url, error);
      const { status, message } = refusal;
      if (!request.headers.get("accept")?.includes("text/html")) return createFailure(refusal);
      return createCardPage({ title: "This link does not work", content: html`<p>${message}.</p>`, status });
    } finally {
      // Stands in `finally` because an endpoint may have changed state before it threw.
      save();
    }
  }

  // Signing is asynchronous, so two overlapping requests could otherwise both spend one code or token.
  let lastChange: Promise<unknown> = Promise.resolve();
  return (request, host) => {
    // A GET does not wait for the queue, so it can see the state between two steps of a change
    // that is still running.
    if (request.method === "GET") return respond(request, host);
    // If two POSTs arrive together, the second is not even routed until the first has its response
    // and `save` has run.
    const response = lastChange.then(() => respond(request, host));
    // The queue keeps a promise that cannot reject, so one failure does not block the requests
    // behind it. The caller still gets `response` with its own error.
    lastChange = response.catch(() => {});
    return response;
  };
}

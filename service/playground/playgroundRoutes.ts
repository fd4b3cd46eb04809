/*
 * Routes the playground's requests to sample pages, files and the integration's steps. The host is
 * checked first, then the prefix for files, then the exact path. Whatever matches none of these
 * yields undefined, so the caller can handle it.
 */
import {
  ARTICLE_HOST,
  BEGIN_INTEGRATION_PATH,
  EXPORT_PATH,
  FILE_PATH,
  FOREIGN_HOST,
  FOREIGN_ORIGIN,
  OAUTH_POPUP_PATH,
  POPUP_PATH,
  REDEEM_INTEGRATION_PATH,
  REDIRECT_PATH,
  WORKER_PATH,
} from "../pages/playground/addresses.ts";
import { serveArticle } from "./articles.ts";
import { serveForeignSite } from "./foreignSite.ts";
import { CALLBACK_BINDING_PATH, createIntegrationBinding } from "./integrationBinding.ts";
import { createPlainPage, redirectTo } from "./plainPage.ts";
import { createAttachment, createSampleFiles, REPORT_CSV } from "./sampleFiles.ts";

const CLOSE_BUTTON = '<button onclick="window.close()">Close</button>';

/** Sends the page that asks to another URL, as the web app does on a click on a push notification. */
const WORKER_SCRIPT = `
  self.addEventListener("activate", (event) => event.waitUntil(clients.claim()));
  self.addEventListener("message", ({ data, source }) => source.navigate(data));
`;

const createFile = (body: string | Uint8Array<ArrayBuffer>, type: string) =>
  new Response(body, { headers: { "content-type": type } });

/** Returns the handler for what the playground's controls request. It gives undefined for other requests. */
export function createPlayground(): (request: Request) => Promise<Response | undefined> {
  // Created once per playground, not per request: begin, visit and redeem must see the same
  // attempts, and the sample files remember whether the broken download has already failed.
  const integration = createIntegrationBinding();
  const findSampleFile = createSampleFiles();
  return async (request) => {
    const url = new URL(request.url);
    // These two hosts answer for every path, so they must come before the path checks. A popup
    // path on the foreign host, for example, gives the foreign site's page.
    if (url.hostname === FOREIGN_HOST) return serveForeignSite(url);
    if (url.hostname === ARTICLE_HOST) return serveArticle(url);
    // The rest of the path is the file's name. An unknown name gives undefined, as an unknown path
    // does.
    if (url.pathname.startsWith(FILE_PATH)) return findSampleFile(url.pathname.slice(FILE_PATH.length));
    // The pathname leaves out the query, so the callback URL matches with its code attached.
    switch (url.pathname) {
      case POPUP_PATH:
        return createPlainPage("A popup of the workspace", CLOSE_BUTTON);
      case OAUTH_POPUP_PATH:
        return createPlainPage("Sign in to a provider", CLOSE_BUTTON);
      case REDIRECT_PATH:
        return redirectTo(`${FOREIGN_ORIGIN}/redirected`);
      case EXPORT_PATH:
        return createAttachment("export.csv", REPORT_CSV);
      case WORKER_PATH:
        return createFile(WORKER_SCRIPT, "text/javascript");
      case BEGIN_INTEGRATION_PATH:
        return integration.begin(request);
      case REDEEM_INTEGRATION_PATH:
        return integration.redeem(request);
      case CALLBACK_BINDING_PATH:
        return integration.visit(url);
      default:
        return undefined;
    }
  };
}

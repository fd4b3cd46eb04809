import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { ERROR_REPORT_HOST, errorReportSite } from "./errorReports.ts";
import { createWorkspaceSite } from "./workspaceSite.ts";
import { WORKSPACES } from "./workspaces.ts";

export type Site = (request: Request) => Response | Promise<Response>;

/** The request handler for each host. Register new sites, such as sign-in or the API, here. */
const SITES: ReadonlyMap<string, Site> = new Map([
  ...WORKSPACES.map(
    (workspace) => [`${workspace.label}.${DEVELOPMENT_ROOT}`, createWorkspaceSite(workspace)] as const,
  ),
  [ERROR_REPORT_HOST, errorReportSite],
]);

const unknownHostSite: Site = ({ url }) =>
  new Response(`The local Palvix service has no site for ${new URL(url).host}.\n`, { status: 404 });

export const findSite = (host: string): Site => SITES.get(host) ?? unknownHostSite;

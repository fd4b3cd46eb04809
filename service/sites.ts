import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { ERROR_REPORT_HOST, errorReportSite } from "./errorReports.ts";
import { createWorkspaceSite } from "./workspaceSite.ts";
import { WORKSPACES } from "./workspaces.ts";

export type Site = (request: Request) => Response | Promise<Response>;

/** Who answers for which host. Sign-in, the API and whatever else the service has get their line here. */
const SITES: ReadonlyMap<string, Site> = new Map([
  ...WORKSPACES.map(
    (workspace) => [`${workspace.label}.${DEVELOPMENT_ROOT}`, createWorkspaceSite(workspace)] as const,
  ),
  [ERROR_REPORT_HOST, errorReportSite],
]);

const nobody: Site = ({ url }) =>
  new Response(`Nothing of the small Palvix answers at ${new URL(url).host}.\n`, { status: 404 });

export const findSite = (host: string): Site => SITES.get(host) ?? nobody;

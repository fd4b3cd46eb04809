import { ERROR_REPORT_ENDPOINT } from "../src/errorReporting/errorReportSettings.shared.ts";
import type { ReceivedRequest } from "./httpMessages.ts";
import type { Site } from "./sites.ts";

const { hostname, pathname, username: publicKey } = new URL(ERROR_REPORT_ENDPOINT);

export const ERROR_REPORT_HOST = hostname;

function isReport(method: string, url: URL): boolean {
  return (
    method === "POST" &&
    url.hostname === hostname &&
    url.pathname === `/api${pathname}/envelope/` &&
    url.searchParams.get("sentry_key") === publicKey
  );
}

export const errorReportSite: Site = ({ method, url }) =>
  isReport(method, new URL(url)) ? new Response("{}") : new Response(null, { status: 403 });

export interface ErrorReport {
  /** The Sentry item type: "event" for an error, "session" for the outcome of an application run. */
  readonly type: string;
  readonly contents: Readonly<Record<string, unknown>>;
}

/**
 * Parses the reports received so far. Each request is a Sentry envelope: a header line, then two lines (item
 * header and payload) per report.
 */
export function readErrorReports(requests: readonly ReceivedRequest[]): ErrorReport[] {
  return requests
    .filter(({ method, url }) => isReport(method, new URL(url)))
    .flatMap(({ body }) => {
      const [, ...lines] = body.trimEnd().split("\n");
      return lines.flatMap((line, index) =>
        index % 2 === 0 ? { type: JSON.parse(line).type, contents: JSON.parse(lines[index + 1]!) } : [],
      );
    });
}

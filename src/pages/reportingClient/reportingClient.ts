// A separate bundle that a page loads only when it starts error reporting.
import {
  addBreadcrumb,
  breadcrumbsIntegration,
  captureException,
  captureMessage,
  getClient,
  init,
  setTag,
  spanStreamingIntegration,
} from "@sentry/electron/renderer";

const client = {
  addBreadcrumb,
  breadcrumbsIntegration,
  captureException,
  captureMessage,
  getClient,
  init,
  setTag,
  spanStreamingIntegration,
};

declare global {
  var errorReportingClient: PageErrorReportingClient | undefined;
}

export type PageErrorReportingClient = typeof client;

globalThis.errorReportingClient = client;

// A page that reports loads this script when it starts to; all others never do.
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

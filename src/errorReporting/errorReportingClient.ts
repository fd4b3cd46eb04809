// The SDK is large and most runs have reporting off, so the build emits this module as a separate bundle that
// is loaded only when reporting is enabled.
export {
  addBreadcrumb,
  captureException,
  captureMessage,
  close,
  flush,
  IPCMode,
  init,
  setTag,
} from "@sentry/electron/main";

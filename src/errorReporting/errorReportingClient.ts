// Most runs report nothing, and this library is larger than much of the application: the build makes this module a
// file of its own, which only a run that reports ever reads.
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

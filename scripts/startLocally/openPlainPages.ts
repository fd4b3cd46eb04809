import { shell } from "electron";

/*
 * Bundled into the main process by `npm start` on Electron. There, URLs open in the developer's own browser,
 * which cannot reach the local service by its host names. This sends it to the service's plain-http pages.
 */

/** The plain-http origin for each auth root. */
const plainOrigins = new Map<string, string>(
  Object.entries(JSON.parse(process.env.ZORBEL_DEV_PLAIN_PAGES ?? "{}")),
);

const openExternal = shell.openExternal.bind(shell);

shell.openExternal = (address, options) => {
  const url = URL.parse(address);
  const origin = url?.protocol === "https:" && plainOrigins.get(url.host);
  return openExternal(origin ? origin + url.pathname + url.search : address, options);
};

import { app } from "electron";

/** Electron's default user agent without the tokens that identity providers refuse as an embedded browser. */
export function getBrowserLikeUserAgent(): string {
  // Electron removes the spaces from the application's name when it builds the user agent.
  const embedders = new Set(["Electron", "Zorbel", "ZorbelDev", app.getName().replaceAll(" ", "")]);
  return app.userAgentFallback
    .replace(`${app.getName()}/${app.getVersion()} `, "")
    .replaceAll(/(\S+)\/\S+ /g, (token, product) => (embedders.has(product) ? "" : token));
}

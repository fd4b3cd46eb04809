import build from "../../electron-builder.json" with { type: "json" };
import description from "../../package.json" with { type: "json" };
import { DESKTOP_APP_AUTH_PROTOCOL } from "../palvixProtocol/appLinks.shared.ts";

export const packageJsonInformation = { productName: description.productName } as const;

/** The identifiers that a packaged build registers with the OS. Throws on load if they are misconfigured. */
export const packagedBuildInformation = readBuildInformation();

function readBuildInformation(): { appId: string; linuxDesktopName: string; protocol: string } {
  const protocol = build.protocols[0]?.schemes[0];
  if (!protocol) {
    throw new Error("The build description has no URL scheme: the protocol client cannot be registered");
  }
  if (protocol !== DESKTOP_APP_AUTH_PROTOCOL) {
    throw new Error(`The build must register the current sign-in scheme, ${DESKTOP_APP_AUTH_PROTOCOL}`);
  }
  const linuxDesktopName =
    description.desktopName.trim().replace(/\.desktop$/, "") || build.linux.executableName;
  if (!linuxDesktopName) {
    throw new Error("The build description sets neither a desktop name nor a Linux executable name");
  }
  return { appId: build.appId, linuxDesktopName, protocol };
}

import build from "../../electron-builder.json" with { type: "json" };
import description from "../../package.json" with { type: "json" };
import { DESKTOP_APP_AUTH_PROTOCOL } from "../palvixProtocol/appLinks.shared.ts";

export const packageJsonInformation = { productName: description.productName } as const;

/** The identifiers that a packaged build registers with the OS. Throws on load if they are misconfigured. */
export const packagedBuildInformation = readBuildInformation();

interface BuildInformation {
  readonly appId: string;
  /** The name of the installed desktop entry, by which the desktop and its portals know the app. */
  readonly linuxDesktopName: string;
  /** Also names the icon, the autostart entry and the folder in /etc. */
  readonly linuxExecutableName: string;
  readonly protocol: string;
}

function readBuildInformation(): BuildInformation {
  const protocol = build.protocols[0]?.schemes[0];
  if (!protocol) {
    throw new Error("The build description has no URL scheme: the protocol client cannot be registered");
  }
  if (protocol !== DESKTOP_APP_AUTH_PROTOCOL) {
    throw new Error(`The build must register the current sign-in scheme, ${DESKTOP_APP_AUTH_PROTOCOL}`);
  }
  const linuxExecutableName = build.linux.executableName;
  const linuxDesktopName = description.desktopName.trim().replace(/\.desktop$/, "") || linuxExecutableName;
  if (!linuxDesktopName) {
    throw new Error("The build description sets neither a desktop name nor a Linux executable name");
  }
  return { appId: build.appId, linuxDesktopName, linuxExecutableName, protocol };
}

import { PIP_BRIDGE_ARGUMENT } from "../../calls/pictureInPicture/pipProtocol.shared.ts";

/* What the main process passed to this page's process. See serverView/views/bridgeScript.ts. */

export type FrameKind = "workspace-page" | "picture-in-picture" | "subframe";

/** Returns the value of "--name=value". */
export function readLaunchArgument(name: string): string | undefined {
  return process.argv.find((argument) => argument.startsWith(`${name}=`))?.slice(name.length + 1);
}

function holds(test: () => boolean): boolean {
  try {
    return test();
  } catch {
    return false;
  }
}

export function getFrameKind(): FrameKind {
  if (!holds(() => process.isMainFrame ?? window.top === window)) return "subframe";
  // A window in its opener's process sees the opener's arguments, so having an opener counts as well.
  const isPictureInPicture = () =>
    location.href === "about:blank" && (process.argv.includes(PIP_BRIDGE_ARGUMENT) || Boolean(window.opener));
  return holds(isPictureInPicture) ? "picture-in-picture" : "workspace-page";
}

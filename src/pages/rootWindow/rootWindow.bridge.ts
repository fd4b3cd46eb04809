/*
 * Sets up the root window's IPC bridge with its channel check, its refusal text and a few
 * environment values, in which an unset variable becomes an empty string instead of undefined.
 */
import { isExposedToRootWindow } from "../kit/exposedChannels.shared.ts";
import { exposeSandboxedIpcBridge } from "../kit/sandboxedIpc.bridge.ts";

exposeSandboxedIpcBridge({
  isExposedChannel: isExposedToRootWindow,
  refusal: "IPC channel is not exposed",
  environment: {
    ZORBEL_DEBUG: process.env.ZORBEL_DEBUG ?? "",
    ZORBEL_EXTERNAL_MEETING_DEBUG: process.env.ZORBEL_EXTERNAL_MEETING_DEBUG ?? "",
    ZORBEL_SYSTEM_VERSION: process.getSystemVersion(),
    // For `isComputerControlPlatform`.
    XDG_SESSION_TYPE: process.env.XDG_SESSION_TYPE ?? "",
    WAYLAND_DISPLAY: process.env.WAYLAND_DISPLAY ?? "",
  },
});

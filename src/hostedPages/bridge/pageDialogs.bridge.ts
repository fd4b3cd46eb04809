import { contextBridge } from "electron";
import { sendSync } from "../../ipc/mainMessages.bridge.ts";

/**
 * Dismisses the page's dialogs at once while the user cannot see the page. Electron would show them over another
 * tab, and on macOS a dialog of a window that is not visible blocks the main process. Electron has no `prompt`.
 */
export function dismissUnseenDialogs(): void {
  contextBridge.executeInMainWorld({
    func: (canShow: () => boolean | null) => {
      const guard = (frame: Window) => {
        const { alert, confirm } = frame;
        frame.alert = (...message) => {
          if (canShow()) alert(...message);
        };
        frame.confirm = (...message) => canShow() === true && confirm(...message);
        // Frames have no bridge script. For those of another origin, see `applyChromiumSwitches`.
        const guardEmbedded = ({ target }: Event) => {
          const embedded = (target as HTMLIFrameElement).contentDocument?.defaultView;
          if (embedded) guard(embedded);
        };
        // Not on the window, which an element's 'load' event never reaches.
        frame.document.addEventListener("load", guardEmbedded, true);
      };
      guard(window);
    },
    args: [() => sendSync("web-page/can-show-dialog")],
  });
}

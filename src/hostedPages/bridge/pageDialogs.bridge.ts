import { contextBridge } from "electron";
import { sendSync } from "../../ipc/mainMessages.bridge.ts";

/**
 * Dismisses the page's dialogs at once while the user cannot see the page. Electron would show them over another
 * tab. It has no `prompt`.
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
        // Frames have no bridge script. Those of another origin cannot be reached.
        const guardEmbedded = ({ target }: Event) => {
          const embedded = (target as HTMLIFrameElement).contentDocument?.defaultView;
          if (embedded) guard(embedded);
        };
        // Not on the window, which an element's 'load' event never reaches.
        frame.document.addEventListener("load", guardEmbedded, true);
      };
      guard(window);
    },
    args: [() => sendSync("workspace-view/can-show-dialog")],
  });
}

import type { Shell } from "electron";
import { unbuilt } from "../unbuilt.ts";

const opened: string[] = [];
const openedPaths: string[] = [];
const revealed: string[] = [];
let failure: string | undefined;
let openPathResult = "";
let browser: ((url: string) => unknown) | undefined;

export const shell: Shell = {
  /** Resolves once the URL has been handed to the OS, without waiting for the browser. */
  async openExternal(url) {
    if (!URL.canParse(url)) throw new Error("Invalid URL");
    opened.push(url);
    if (failure !== undefined) throw new Error(failure);
    void browser?.(url);
  },
  async openPath(path) {
    openedPaths.push(path);
    return openPathResult;
  },
  showItemInFolder(path) {
    revealed.push(path);
  },
  ...unbuilt("shell", ["beep", "readShortcutLink", "trashItem", "writeShortcutLink"]),
};

export const systemShellControls = {
  readOpenedUrls: (): readonly string[] => opened,
  readOpenedPaths: (): readonly string[] => openedPaths,
  readRevealedPaths: (): readonly string[] => revealed,
  /** Sets a fake default browser, which is called with every URL that is opened. */
  setBrowser(open: ((url: string) => unknown) | undefined) {
    browser = open;
  },
  /** Makes `openExternal` reject with this message. Pass `undefined` to reset. */
  setFailure(message: string | undefined) {
    failure = message;
  },
  /** Sets the result of `openPath`: an error message, or "" for success. */
  setOpenPathResult(result: string) {
    openPathResult = result;
  },
};

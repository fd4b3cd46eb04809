import type { Shell } from "electron";
import { unbuilt } from "./unbuilt.ts";

const opened: string[] = [];
const openedPaths: string[] = [];
const revealed: string[] = [];
let failure: string | undefined;
let openPathResult = "";
let browser: ((url: string) => unknown) | undefined;

export const shell: Shell = {
  /** Resolves once the system has taken the address, whatever becomes of it. */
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
  /** Plays the system's browser: gets every address that is opened. */
  setBrowser(open: ((url: string) => unknown) | undefined) {
    browser = open;
  },
  /** The system refuses to open addresses. */
  setFailure(message: string | undefined) {
    failure = message;
  },
  /** An error text, or "" for success. */
  setOpenPathResult(result: string) {
    openPathResult = result;
  },
};

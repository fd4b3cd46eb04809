import type { PageTools } from "../scripting/pageTools.shared.ts";
import { describePoint, readImage, readSelection, selectWord } from "./pointerTarget.ts";
import { activateMatch, search, stopSearch } from "./textSearch.ts";

/** Entry point of the isolated world that stands in for Chromium's context menu and find in page. */

function downloadBlob(url: string): void {
  Object.assign(document.createElement("a"), { href: url, download: "" }).click();
}

export const tools: PageTools = {
  describePoint,
  selectWord,
  readSelection,
  readImage,
  downloadBlob,
  search,
  activateMatch,
  stopSearch,
};

/** The content at the point of a context-menu request. */
export interface PointDescription {
  readonly selectionText: string;
  readonly isEditable: boolean;
  /** The word at the caret of a spell-checked field, or empty. */
  readonly word: string;
  readonly mediaType: "none" | "image";
  readonly srcURL: string;
  readonly hasImageContents: boolean;
  readonly linkURL: string;
  readonly linkText: string;
  readonly editFlags: Readonly<Record<string, boolean>>;
}

/** The functions of inPage/toolWorld.ts. Coordinates are CSS pixels in the frame. */
export interface PageTools {
  describePoint(x: number, y: number): PointDescription;
  /** Selects the word at the caret. */
  selectWord(): void;
  readSelection(): string;
  /** Returns the image at the point as a PNG data URL, or its own URL if it is cross-origin. */
  readImage(x: number, y: number): string | undefined;
  downloadBlob(url: string): void;
  /** Highlights all matches and returns their number. */
  search(text: string, matchCase: boolean): number;
  /** Scrolls to a match. With -1, no match of this frame is the active one. */
  activateMatch(index: number): void;
  stopSearch(keepSelection: boolean): void;
}

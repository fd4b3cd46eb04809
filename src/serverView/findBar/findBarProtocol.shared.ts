/* The find bar's page has no bridge script. It reports to the main process through its console. */

export const FIND_BAR_MESSAGE_PREFIX = "[zorbel-find]";

export type FindBarMessage =
  { readonly type: "query"; readonly text: string } | { readonly type: "next" | "previous" | "close" };

/** The query parameters of the page's URL. Passing the labels keeps the catalogue out of the page. */
export type FindBarOptions = Record<"language" | "placeholder" | "previous" | "next" | "close", string>;

/** The page's global `zorbelFindBar`, which the main process calls through `executeJavaScript`. */
export interface FindBarApi {
  focus(): void;
  setStatus(text: string): void;
}

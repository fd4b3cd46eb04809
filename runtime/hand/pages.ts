/*
 * Lists the application's pages and lets a caller run code in one, send it input or take its
 * picture. Callers hold only ids, and each action looks its page up again, so an id whose page has
 * been destroyed gives an error.
 */
import type { PageInput } from "../engine/pageHost.ts";
import { pageControl, type WebContents, webContents } from "../engine/webContents.ts";

export interface PageDescription {
  readonly id: number;
  readonly url: string;
  readonly title: string;
  readonly crashed: boolean;
}

function findPage(id: number): WebContents {
  const contents = webContents.fromId(id);
  if (!contents || contents.isDestroyed()) throw new Error(`There is no page ${id} any more`);
  return contents;
}

export const pages = {
  list: (): PageDescription[] =>
    webContents.getAllWebContents().map((contents) => ({
      id: contents.id,
      url: contents.getURL(),
      title: contents.getTitle(),
      crashed: contents.isCrashed(),
    })),
  evaluate: (id: number, code: string): Promise<unknown> => findPage(id).executeJavaScript(code),
  input: (id: number, input: PageInput): Promise<void> => pageControl(findPage(id)).input(input),
  picture: (id: number): Promise<Buffer> => pageControl(findPage(id)).picture(),
};

/*
 * Keeps a clipboard in memory that behaves like the system's, without touching the real one. Items
 * may be built from strings, blobs, bookmarks or promises; `write` resolves them all through
 * `readItem` into plain maps, and `read` wraps these in new items. `clipboardControls` works on
 * the same instance as the application, so a failure set there also affects its own reads and
 * writes.
 */
import type { Clipboard, ClipboardBookmark, ClipboardItem as ElectronClipboardItem } from "electron";

type Content = Blob | ClipboardBookmark;
/**
 * What an item may be built from; `getType` reduces it to a `Content`.
 */
type ContentSource = string | Content | Promise<Blob | string>;

export class ClipboardItem {
  readonly #items: Readonly<Record<string, ContentSource>>;

  constructor(items: Record<string, ContentSource>) {
    if (Object.keys(items).length === 0) throw new TypeError("Empty dictionary argument");
    // A copy, so later changes to the caller's object do not reach the item.
    this.#items = { ...items };
  }

  get types(): string[] {
    return Object.keys(this.#items);
  }

  async getType(type: string): Promise<never> {
    const source = await this.#items[type];
    if (source === undefined) throw new Error(`The type '${type}' was not found`);
    // The check comes after the await, so a promised string becomes a blob of the right type just
    // like a direct one.
    return (typeof source === "string" ? new Blob([source], { type }) : source) as never;
  }
}

type Entry = ReadonlyMap<string, Content>;

class SystemClipboard implements Clipboard {
  #entries: readonly Entry[] = [];
  /**
   * While set, reads and writes are rejected with this message.
   */
  failure: string | undefined;

  get selection(): Clipboard {
    // `selection` is declared further down, which works because the getter runs only once the
    // module has loaded.
    return (process.platform === "linux" ? selection : undefined) as Clipboard;
  }

  clear(): void {
    this.#entries = [];
  }

  async has(type: string): Promise<boolean> {
    this.#requireWorking();
    return this.#entries.some((entry) => entry.has(type));
  }

  async read(): Promise<ClipboardItem[]> {
    this.#requireWorking();
    return this.#entries.map((entry) => new ClipboardItem(Object.fromEntries(entry)));
  }

  async readText(): Promise<string> {
    this.#requireWorking();
    // Takes the first item that has plain text, even if other items precede it; without one the
    // result is an empty string.
    const text = this.#entries.find((entry) => entry.has("text/plain"))?.get("text/plain");
    return text instanceof Blob ? text.text() : "";
  }

  /** Atomic: the old content is replaced only after every item's promises have resolved. */
  async write(items: readonly ElectronClipboardItem[]): Promise<void> {
    const entries = await Promise.all(items.map(readItem));
    // Checked after the waiting, so a failure set in the meantime still counts, and before the
    // assignment, so the old content stays. If an item's promise rejects, that error is the one
    // reported.
    this.#requireWorking();
    this.#entries = entries;
  }

  async writeText(text: string): Promise<void> {
    await this.write([new ClipboardItem({ "text/plain": text })]);
  }

  #requireWorking(): void {
    if (this.failure !== undefined) throw new Error(this.failure);
  }
}

/**
 * Waits for all types of an item at once; a single rejection rejects the whole item and with it
 * the write.
 */
async function readItem(item: ElectronClipboardItem): Promise<Entry> {
  const contents = await Promise.all(
    item.types.map(async (type) => [type, await item.getType(type)] as const),
  );
  return new Map(contents);
}

export const clipboard = new SystemClipboard();
const selection = new SystemClipboard();

export const clipboardControls = {
  readText: () => clipboard.readText(),
  /** Simulates a copy in another application. */
  writeText: (text: string) => clipboard.writeText(text),
  /** Like `writeText`, with a text for each MIME type. */
  write: (contents: Record<string, string>) => clipboard.write([new ClipboardItem(contents)]),
  /** Returns the first item in the form that `write` takes. */
  async read(): Promise<Record<string, string>> {
    const [item] = await clipboard.read();
    // `Response` turns a blob into text. On an empty clipboard there are no types, so this is not
    // called and the result is an empty object.
    const readContent = async (type: string) => [type, await new Response(await item?.getType(type)).text()];
    return Object.fromEntries(await Promise.all((item?.types ?? []).map(readContent)));
  },
  setFailure(message: string | undefined) {
    clipboard.failure = message;
  },
};

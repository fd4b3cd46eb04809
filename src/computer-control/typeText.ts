import { ClipboardItem, clipboard } from "electron";
import { sleep } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import type { AgentDesktop } from "./agentDesktop.ts";
import { pressKeys } from "./inputActions.ts";

const logger = createLogger("computer-control/session");

const PASTE_SETTLE_MS = 400;

/** Asks clipboard managers on macOS not to record the item. */
const CONCEALED_TYPE = 'electron application/osclipboard;format="org.nspasteboard.ConcealedType"';

/** Pastes the text, which works with any keyboard layout. Line feeds at its end become presses of Return. */
export async function typeText(
  helper: AgentDesktop,
  text: string,
  assertAuthorized: () => void,
): Promise<void> {
  const lines = toClipboardText(text).replaceAll("\r\n", "\n");
  const body = lines.replace(/\n+$/, "");
  // Windows programs expect CR LF. Unlike a page's clipboard, Electron's stores line feeds as they are.
  const pasted = process.platform === "win32" ? body.replaceAll("\n", "\r\n") : body;
  if (body !== "") await paste(helper, pasted, assertAuthorized);
  for (let count = lines.length - body.length; count > 0; count -= 1) {
    assertAuthorized();
    await pressKeys(helper, "return");
  }
}

/** Removes what the OS would change, because `restoreClipboard` must recognise the text. */
const toClipboardText = (text: string) => text.toWellFormed().replaceAll("\0", "");

async function paste(helper: AgentDesktop, body: string, assertAuthorized: () => void): Promise<void> {
  assertAuthorized();
  const saved = await saveClipboard().catch(() => []);
  try {
    if (!(await tryWriteConcealed(body))) await clipboard.writeText(body);
    assertAuthorized();
    await pressKeys(helper, process.platform === "darwin" ? "cmd+v" : "ctrl+v");
    await sleep(PASTE_SETTLE_MS);
  } finally {
    // The text may have been pasted already, and after an error the agent would type it again.
    await restoreClipboard(saved, body).catch((error) =>
      logger.warn("Could not restore the clipboard after typing", error),
    );
  }
}

/** Copies the contents now, because the items of `clipboard.read` fetch theirs only when asked. */
async function saveClipboard(): Promise<ClipboardItem[]> {
  const copy = async (item: ClipboardItem) => {
    const reads = await Promise.allSettled(
      item.types.map(async (type) => [type, await item.getType(type)] as const),
    );
    const formats = reads.flatMap((read) => (read.status === "fulfilled" ? [read.value] : []));
    return formats.length > 0 ? [new ClipboardItem(Object.fromEntries(formats))] : [];
  };
  return (await Promise.all((await clipboard.read()).map(copy))).flat();
}

async function tryWriteConcealed(body: string): Promise<boolean> {
  if (process.platform !== "darwin") return false;
  try {
    await clipboard.write([
      new ClipboardItem({ "text/plain": body, [CONCEALED_TYPE]: new Blob(["concealed"]) }),
    ]);
    return (await clipboard.readText()) === body;
  } catch {
    return false;
  }
}

/** Leaves the clipboard alone if the user or another program has replaced its content in the meantime. */
async function restoreClipboard(saved: ClipboardItem[], body: string): Promise<void> {
  if ((await clipboard.readText()) !== body) return;
  if (saved.length === 0) return clipboard.clear();
  await clipboard.write(saved).catch((error) => {
    clipboard.clear();
    throw error;
  });
}

/*
 * Wires the main process's atoms to pages over IPC. `mirrorAtoms` hands `installAtomMirror` two
 * callbacks: one sends a value to the trusted pages, the other registers an atom's channels. A
 * write from a page passes the trust check, the page's own key restriction and the policy lock, in
 * that order, before `set` runs.
 */
import type { WebContents } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import type { MainRuntime } from "../platform/mainRuntime.ts";
import { isRendererTrustedDispatcher } from "./actionBus.ts";
import { atomChannel, installAtomMirror, isAtomPolicyLocked } from "./atomSync.shared.ts";

const logger = createLogger("state/sync");

const restrictedWriters = new Map<number, ReadonlySet<string>>();

/** Restricts a trusted page to writing only these settings. */
export function restrictRendererAtomWrites(contents: WebContents, keys: Iterable<string>): void {
  const { id } = contents;
  // The listener is added on the first call for an id, so a repeated call replaces the key set
  // without adding another.
  if (!restrictedWriters.has(id)) contents.once("destroyed", () => restrictedWriters.delete(id));
  restrictedWriters.set(id, new Set(keys));
}

/**
 * A trusted page without an entry may write any key; an entry with an empty set allows none.
 */
function canRendererWriteAtom(contents: Pick<WebContents, "id">, key: string): boolean {
  return isRendererTrustedDispatcher(contents) && (restrictedWriters.get(contents.id)?.has(key) ?? true);
}

function sendToAtomSyncTargets(
  { listPages }: Pick<MainRuntime, "listPages">,
  channel: string,
  value: unknown,
): void {
  for (const contents of listPages()) {
    if (!contents.isDestroyed() && isRendererTrustedDispatcher(contents)) contents.send(channel, value);
  }
}

/** Registers the IPC channels that sync the main process's atoms with trusted pages. */
export function mirrorAtoms(runtime: MainRuntime): void {
  const { channels } = runtime;
  installAtomMirror({
    broadcast: (channel, value) => sendToAtomSyncTargets(runtime, channel, value),
    serve({ key, get, set }) {
      const channel = atomChannel(key);
      channels.handle(`${channel}/initial`, ({ sender }) =>
        isRendererTrustedDispatcher(sender) ? get() : undefined,
      );
      if (!set) return;
      channels.on(`${channel}/set`, ({ sender }, value: unknown) => {
        if (!canRendererWriteAtom(sender, key)) return;
        // Checked after permission, so a page that may not write gets no reply.
        if (isAtomPolicyLocked(key)) {
          // The page has already updated its own copy, so send the locked value to revert it.
          if (!sender.isDestroyed()) sender.send(`${channel}/value`, get());
          return;
        }
        try {
          set(value);
        } catch (error) {
          logger.error(`A subscriber of ${key} failed on a value from a page:`, error);
        }
      });
    },
  });
}

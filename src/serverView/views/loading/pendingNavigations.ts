/* Navigations requested while a tab had no view. Its next mount loads the URL unless it has expired. */

const MAX_PENDING_MOUNT_NAVIGATIONS = 64;
const PENDING_MOUNT_NAVIGATION_TTL_MS = 30_000;

interface PendingMountNavigation {
  readonly url: string;
  readonly expiresAt: number;
}

/** In insertion order, oldest first. */
export const pendingMountNavigationByViewKey = new Map<string, PendingMountNavigation>();

export function queueNavigationForPendingMount(key: string, url: string): void {
  const queue = pendingMountNavigationByViewKey;
  queue.delete(key);
  queue.set(key, { url, expiresAt: Date.now() + PENDING_MOUNT_NAVIGATION_TTL_MS });
  if (queue.size > MAX_PENDING_MOUNT_NAVIGATIONS) queue.delete(queue.keys().next().value!);
}

export function takeQueuedNavigation(key: string): string | undefined {
  const queued = pendingMountNavigationByViewKey.get(key);
  pendingMountNavigationByViewKey.delete(key);
  return queued && queued.expiresAt >= Date.now() ? queued.url : undefined;
}

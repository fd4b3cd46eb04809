let online = true;
const listeners = new Set<(online: boolean) => void>();

export function isOnline(): boolean {
  return online;
}

/** Simulates going offline or online, for pages and for the main process. */
export function setOnline(value: boolean): void {
  if (value === online) return;
  online = value;
  for (const listener of [...listeners]) listener(value);
}

const connectionClosers = new Set<() => void>();

/** Closes all connections, as Chromium does on macOS and Windows when the computer goes to sleep. */
export function closeConnections(): void {
  for (const close of [...connectionClosers]) close();
}

/** `close` is called when all connections close. */
export function onConnectionsClosed(close: () => void): () => void {
  connectionClosers.add(close);
  return () => void connectionClosers.delete(close);
}

export function onOnlineChanged(listener: (online: boolean) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

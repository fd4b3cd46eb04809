/*
 * Talks to D-Bus by running the `gdbus` command-line tool, one process per call, and returning its
 * printed output. The flag reader builds on this, fetching a property through the standard
 * Properties interface.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";

const CALL_TIMEOUT_MS = 2000;

export interface DBusObject {
  readonly bus: "system" | "session";
  readonly service: string;
  readonly path: string;
}

/** Returns the answer as `gdbus` prints it, such as "(<true>,)". */
export async function callDBus(
  { bus, service, path }: DBusObject,
  method: string,
  ...args: readonly string[]
): Promise<string> {
  const call = ["call", `--${bus}`, "--dest", service, "--object-path", path, "--method", method, ...args];
  const { stdout } = await promisify(execFile)("gdbus", call, { timeout: CALL_TIMEOUT_MS });
  return stdout;
}

/**
 * Rejects rather than resolving to false if `gdbus` fails or exceeds the timeout, so callers must
 * handle that case.
 */
export async function readDBusFlag(object: DBusObject, owner: string, property: string): Promise<boolean> {
  const answer = await callDBus(object, "org.freedesktop.DBus.Properties.Get", owner, property);
  return answer.includes("<true>");
}

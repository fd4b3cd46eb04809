/*
 * Translates `read_ui` and `ui_action` commands into argument lists for the `AgentDesktop` helper
 * and returns its answers as JSON text of limited length. `readUi` leaves the choice of query to
 * `queryUi`, while `runUiOperation` sends one operation to the element named by a ref. Both finish
 * in `compact`, which drops internal keys and cuts long answers.
 */
import { isRecord } from "../lang/values.shared.ts";
import type { AgentDesktop } from "./agentDesktop.ts";
import type { CommandOf } from "./controlCommands.ts";

/* Reads and operates other applications through their accessibility trees. */

const MAX_UI_TEXT_LENGTH = 24_000;
/**
 * Longer than the 10000 ms that the same call passes to the helper as its own limit.
 */
const APP_SNAPSHOT_TIMEOUT_MS = 25_000;
const OMITTED_KEYS = ["native_id", "process_instance"];

export async function readUi(helper: AgentDesktop, command: CommandOf<"read_ui">): Promise<string> {
  return compact(await queryUi(helper, command));
}

async function queryUi(
  helper: AgentDesktop,
  { ref, app, window_id, query }: CommandOf<"read_ui">,
): Promise<unknown> {
  // The order of these checks sets the precedence: a `ref` overrides all other fields, and without
  // an `app` both `window_id` and `query` are ignored.
  if (ref) return helper.run(["snapshot", "--root", ref, "-i", "--compact", "--timeout-ms", "8000"]);
  if (!app) return describeWindows(await helper.run(["list-windows"]));
  const target = ["--app", app, ...(window_id ? ["--window-id", window_id] : [])];
  if (query) return helper.run(["find", ...target, "--text", query, "--limit", "25", "--timeout-ms", "8000"]);
  return helper.run(["snapshot", ...target, "-i", "--compact", "--timeout-ms", "10000"], {
    timeoutMs: APP_SNAPSHOT_TIMEOUT_MS,
  });
}

/**
 * Drops only windows marked `visible: false`; one without that field stays. Data that is not an
 * array gives an empty list.
 */
function describeWindows(data: unknown) {
  return (Array.isArray(data) ? data : [])
    .filter((window) => isRecord(window) && window.visible !== false)
    .map(({ app_name, title, id, is_focused }) => ({
      app: app_name,
      title,
      window_id: id,
      ...(is_focused && { focused: true }),
    }));
}

export async function runUiOperation(
  helper: AgentDesktop,
  { ref, operation, value = "" }: CommandOf<"ui_action">,
): Promise<string> {
  // Turns `set_value` into `set-value`. Only the first underscore is replaced.
  const args = [operation.replace("_", "-"), ref];
  // Typed text may be a password, and a command line is visible to other programs.
  const takesText = operation === "set_value" || operation === "type";
  if (takesText) args.push("--stdin");
  if (operation === "select") args.push(value);
  const data = await helper.run(args, { stdin: takesText ? value : "" });
  // If the answer is not a record, all three fields are undefined and the result is `{}`.
  const { disposition, post_state, surfaces } = isRecord(data) ? data : ({} as Record<string, unknown>);
  return compact({ disposition, post_state, surfaces });
}

function compact(data: unknown): string {
  // The replacer runs at every depth, so omitted keys vanish from nested elements too. Undefined
  // data becomes `null`, because `JSON.stringify(undefined)` returns no string to measure.
  const text = JSON.stringify(data ?? null, (key, value) => (OMITTED_KEYS.includes(key) ? undefined : value));
  if (text.length <= MAX_UI_TEXT_LENGTH) return text;
  // The cut can fall anywhere, so truncated text is generally not valid JSON.
  return `${text.slice(0, MAX_UI_TEXT_LENGTH)}… [truncated: read a container's ref to see the rest]`;
}

/*
 * Answers switch queries from two sources: changes made by the application come first, then the
 * arguments of the process. `readBrowserArguments` returns only what the application added.
 */
import type { CommandLine } from "electron";

/** Switches that the application appended or removed (`undefined`). They override `process.argv`. */
const switches = new Map<string, string | undefined>();
const appended: string[] = [];

function findArgvSwitch(name: string): string | undefined {
  for (const argument of process.argv.slice(1)) {
    if (argument === "--") return undefined;
    if (argument === `--${name}`) return "";
    // The 3 covers the two dashes and the equals sign: for `--lang=de`, 4 + 3 cuts off 7
    // characters and leaves "de".
    if (argument.startsWith(`--${name}=`)) return argument.slice(name.length + 3);
  }
  return undefined;
}

function findSwitch(name: string): string | undefined {
  const key = name.toLowerCase();
  // `has` rather than a check of the value, because a removed switch is stored as undefined and
  // must still hide the one in `process.argv`.
  return switches.has(key) ? switches.get(key) : findArgvSwitch(key);
}

export const commandLine: CommandLine = {
  appendSwitch: (name, value = "") => void switches.set(name.toLowerCase(), value),
  appendArgument: (value) => void appended.push(value),
  removeSwitch: (name) => void switches.set(name.toLowerCase(), undefined),
  hasSwitch: (name) => findSwitch(name) !== undefined,
  getSwitchValue: (name) => findSwitch(name) ?? "",
};

/** Returns the switches and arguments that the application added, for Chromium's command line. */
export function readBrowserArguments(): readonly string[] {
  const given = [...switches].filter(([, value]) => value !== undefined);
  return [...given.map(([name, value]) => (value === "" ? `--${name}` : `--${name}=${value}`)), ...appended];
}

import type { CommandLine } from "electron";

/** Switches that the application added or took away; the process's own arguments lie below them. */
const switches = new Map<string, string | undefined>();
const appended: string[] = [];

function ownSwitch(name: string): string | undefined {
  for (const argument of process.argv.slice(1)) {
    if (argument === "--") return undefined;
    if (argument === `--${name}`) return "";
    if (argument.startsWith(`--${name}=`)) return argument.slice(name.length + 3);
  }
  return undefined;
}

function findSwitch(name: string): string | undefined {
  const key = name.toLowerCase();
  return switches.has(key) ? switches.get(key) : ownSwitch(key);
}

export const commandLine: CommandLine = {
  appendSwitch: (name, value = "") => void switches.set(name.toLowerCase(), value),
  appendArgument: (value) => void appended.push(value),
  removeSwitch: (name) => void switches.set(name.toLowerCase(), undefined),
  hasSwitch: (name) => findSwitch(name) !== undefined,
  getSwitchValue: (name) => findSwitch(name) ?? "",
};

/** What the application wants the browser engine to be started with. */
export function readBrowserArguments(): readonly string[] {
  const given = [...switches].filter(([, value]) => value !== undefined);
  return [...given.map(([name, value]) => (value === "" ? `--${name}` : `--${name}=${value}`)), ...appended];
}

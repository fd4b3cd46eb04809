/*
 * Puts an executable Node script in the place of the helper, so that code which starts the helper
 * runs the script instead. Each run first appends its arguments as a line to a file, which the
 * returned functions read and empty.
 */
import fs from "node:fs";
import path from "node:path";

/**
 * Writes a fake zorbel-helper.exe that logs its arguments. Some commands follow the helper's protocol; others
 * fail, flood stdout or hang.
 */
export function writeWindowsHelper(folder: string): { readCalls(): string[]; clearCalls(): void } {
  const asked = path.join(folder, "asked");
  // The first line names the running Node binary, so `node` need not be on the PATH. `mic-watch`
  // splits "ready" over two writes 50 ms apart, so a reader has to join chunks into lines, and it
  // exits once stdin ends.
  const helper = `#!${process.execPath}
const [command] = process.argv.slice(2);
require("node:fs").appendFileSync(${JSON.stringify(asked)}, process.argv.slice(2).join(" ") + "\\n");
const print = (text) => process.stdout.write(text);
({
  "notification-state": () =>
    print(JSON.stringify({ status: "ok", focusAssist: "2", quns: "4", appToastsEnabled: false })),
  refuse: () => print(JSON.stringify({ status: "denied" })),
  flood: () => print("x".repeat(5_000_000)),
  hang: () => setInterval(() => {}, 1000),
  "mic-watch": () => {
    print("rea");
    setTimeout(() => print("dy\\nchanged\\n"), 50);
    process.stdin.on("end", () => process.exit()).resume();
  },
}[command])();
`;
  fs.writeFileSync(path.join(folder, "zorbel-helper.exe"), helper, { mode: 0o755 });
  const clearCalls = () => fs.writeFileSync(asked, "");
  // Creates the file, so that `readCalls` returns an empty list before the first run instead of
  // throwing.
  clearCalls();
  return { readCalls: () => fs.readFileSync(asked, "utf8").split("\n").filter(Boolean), clearCalls };
}

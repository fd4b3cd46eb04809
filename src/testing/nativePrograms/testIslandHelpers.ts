import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** A notch of 200 × 38 in the middle of the stand-in's display. */
const PROBED_SCREEN = {
  id: 1,
  frame: { x: 0, y: 0, width: 1920, height: 1080 },
  safeAreaTop: 38,
  leftArea: { x: 0, y: 0, width: 860, height: 38 },
  rightArea: { x: 1060, y: 0, width: 860, height: 38 },
};

/** Shell scripts, because the probe has only three seconds, also on a busy machine. */
const PROBES = {
  ok: `echo '${JSON.stringify({ status: "ok", screens: [PROBED_SCREEN] })}'`,
  "no notch": `echo '{"status":"ok","screens":[]}'`,
  nonsense: `echo '{"status":"ok","screens":[{"id":1}]}'`,
  flood: "head -c 100000 /dev/zero",
  hang: "exec sleep 60",
  fail: "exit 1",
};

const PANELS = {
  /** Logs what it is told, and reports the presses that the test writes to a file. */
  ok: `
    const fs = require("node:fs");
    const [log, presses] = [__dirname + "/panel.log", __dirname + "/presses"];
    let reported = 0;
    process.stdin.setEncoding("utf8").on("data", (text) => {
      fs.appendFileSync(log, text);
      if (text.includes("quit")) process.exit();
    });
    process.stdin.on("end", () => process.exit());
    process.stdout.write('not JSON\\n{"e":"ready"}\\n');
    setInterval(() => {
      const written = fs.existsSync(presses) ? fs.readFileSync(presses, "utf8") : "";
      process.stdout.write(written.slice(reported));
      reported = written.length;
    }, 20);`,
  "never ready": "process.stdin.on('end', () => process.exit()).resume()",
  exits: `require("node:fs").appendFileSync(__dirname + "/panel.log", "started\\n")`,
};

export type ProbeBehavior = keyof typeof PROBES | "missing";
export type PanelBehavior = keyof typeof PANELS | "missing";

/** Writes scripts that replace the call island's native helpers on macOS. */
export function writeIslandHelpers(folder: string, probe: ProbeBehavior = "ok", panel: PanelBehavior = "ok") {
  mkdirSync(folder, { recursive: true });
  const write = (name: string, interpreter: string, script: string) =>
    writeFileSync(join(folder, name), `#!${interpreter}\n${script}\n`, { mode: 0o755 });
  if (probe !== "missing") write("notch-probe", "/bin/sh", PROBES[probe]);
  if (panel !== "missing") write("island-panel", process.execPath, PANELS[panel]);
  const log = join(folder, "panel.log");
  return {
    readPanelCommands: () => (existsSync(log) ? readFileSync(log, "utf8").split("\n").filter(Boolean) : []),
    /** Presses and releases the mouse on the panel. */
    click(x: number, y: number): void {
      const events = ["down", "up"].map((e) => `${JSON.stringify({ e, x, y })}\n`);
      appendFileSync(join(folder, "presses"), events.join(""));
    },
  };
}

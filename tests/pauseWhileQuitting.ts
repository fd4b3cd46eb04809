import "../runtime/register.ts";
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";

/*
 * Loaded into the application ahead of its own code (`node --import`). A quit is over too soon to aim at: this stops
 * the process when its window has just gone, until the file "go-on" appears beside its profile.
 */
const { app } = await import("electron");

function pause(): void {
  console.log(`Process ${process.pid} pauses in its quit`);
  const signal = join(app.getPath("appData"), "go-on");
  while (!existsSync(signal)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20);
  rmSync(signal);
}

app.once("browser-window-created", (_event, window) => {
  app.prependOnceListener("before-quit", () => window.once("hide", pause));
});

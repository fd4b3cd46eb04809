import "../runtime/register.ts";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";

/*
 * Loaded into the application ahead of its own code (`node --import`). A quit is over too soon to aim at: this stops
 * the process when its window has just gone, until the file "go-on" appears beside its profile. It also
 * prints what the process before has left, which the application is about to remove.
 */
const { app } = await import("electron");

const intentFile = join(process.env.ZORBEL_DEV_USER_DATA!, "pending-update-launch-intents.json");
if (existsSync(intentFile)) console.log(`Left for this process: ${readFileSync(intentFile)}`);

function pause(): void {
  console.log(`Process ${process.pid} pauses in its quit`);
  const signal = join(app.getPath("appData"), "go-on");
  while (!existsSync(signal)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20);
  rmSync(signal);
}

app.once("browser-window-created", (_event, window) => {
  app.prependOnceListener("before-quit", () => window.once("hide", pause));
});

import { writeFileSync } from "node:fs";
import { connect } from "node:net";
import { app } from "electron";

/* Bundled into the main process by `npm start` on Electron. The other side is `startOnElectron`. */

export interface StarterLink {
  /** The starter writes to this loopback port to request a quit, which works without signals. */
  readonly port: number;
  /** Where to leave the arguments of a relaunch. */
  readonly relaunchFile: string;
}

const { port, relaunchFile }: StarterLink = JSON.parse(process.env.ZORBEL_DEV_STARTER!);

connect(port, "127.0.0.1")
  .on("data", () => app.quit())
  .on("error", () => {})
  // The starter is gone, and the local service with it.
  .on("close", () => app.exit(1))
  .unref();

// Electron would start the successor without the development switches, and the starter would stop the service.
app.relaunch = ({ args = process.argv.slice(1) } = {}) => {
  writeFileSync(relaunchFile, JSON.stringify(args.slice(1)));
};

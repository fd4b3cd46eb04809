const cleanUps: (() => void)[] = [];

function cleanUp(): void {
  for (const run of cleanUps.splice(0)) run();
}

process.once("exit", cleanUp);

/** For the stand-in's own last steps, which run even when the application's 'exit' listeners do not. */
export function onProcessExit(run: () => void): void {
  cleanUps.push(run);
}

/** Electron emits no 'exit' if `app.exit()` is called before its message loop runs. */
export function dropExitListeners(): void {
  process.removeAllListeners("exit");
  process.once("exit", cleanUp);
}

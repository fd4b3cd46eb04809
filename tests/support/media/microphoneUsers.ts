import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { installBrokenApplication } from "../brokenApplication.ts";

const CONSENT_STORE = "HKEY_CURRENT_USER\\SOFTWARE\\ConsentStore\\microphone\\NonPackaged";

const toFileTime = (unixMs: number) => String((BigInt(unixMs) + 11_644_473_600_000n) * 10_000n);

/** Under the Windows profile, a packaged application gives its children a PATH of Windows folders. */
const SET_PATH = "PATH=/usr/bin:/bin";

/**
 * Prints the lines of a file as they are added, until standard input is closed. The application also sends
 * SIGTERM, which must not end the shell before `tail`.
 */
const FOLLOW = `follow() { tail -n +1 -f "$1" & follower=$!; trap : TERM; cat > /dev/null; kill $follower; }`;

/** The helpers' scripts, by the place where an unpackaged application looks for them. */
const HELPERS = {
  "resources/mic-check": `for option; do :; done
    case "$option" in
      --watch) follow micCheckLines ;;
      --default-input-transport) echo '{"status":"ok","defaultInputTransport":"builtin"}' ;;
      *) tail -n 1 micCheckLines ;;
    esac`,
  "build/windows-helper/x64/zorbel-helper.exe": `case "$1" in
      mic-watch) follow micWatchLines ;;
      *) cat "$1" ;;
    esac`,
};

/**
 * Simulates applications that use the microphone. Shell scripts take the place of the native helpers, because
 * they start quickly on a busy machine. Returns a function that sets which applications use it from now on, by
 * the names of their programs.
 */
function writeHelpers(root: string, locate: (helper: string) => string): (...names: string[]) => void {
  const folder = join(root, "microphoneUsers");
  mkdirSync(folder);
  for (const [helper, script] of Object.entries(HELPERS)) {
    const file = join(root, locate(helper));
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, `#!/bin/sh\n${SET_PATH}\ncd '${folder}'\n${FOLLOW}\n${script}\n`, { mode: 0o755 });
  }

  let startTimes = new Map<string, number>();

  function use(...names: string[]): void {
    // An application that goes on using the microphone keeps its start time.
    startTimes = new Map(names.map((name) => [name, startTimes.get(name) ?? Date.now()]));
    const write = (command: string, answer: object) =>
      writeFileSync(join(folder, command), JSON.stringify({ status: "ok", ...answer }));
    const entries = names.map((name) => ({
      keyPath: `${CONSENT_STORE}\\C:#Programs#${name}.exe`,
      start: toFileTime(startTimes.get(name)!),
      stop: "0",
    }));
    const processes = names.map((name, index) => ({
      imageName: `${name}.exe`,
      pid: index + 1,
      startedAtMs: startTimes.get(name)!,
    }));
    write("mic-consent", {
      hives: [
        { state: "ok", entries },
        { state: "absent", entries: [] },
      ],
    });
    write("process-starts", { processes });
    write("notification-state", {});
    appendFileSync(join(folder, "micWatchLines"), "ready\nchanged\n");

    const activeInputProcesses = names.map((name, index) => ({ pid: index + 1, name }));
    const answer = { schemaVersion: 1, status: "ok", activeInputProcesses };
    appendFileSync(join(folder, "micCheckLines"), `${JSON.stringify(answer)}\n`);
  }
  use();
  return use;
}

/** For an application that is started with the returned `appPath`. */
export function simulateMicrophoneUsers(test: { after(cleanUp: () => void): void }) {
  const appPath = installBrokenApplication(test, {});
  return { appPath, use: writeHelpers(appPath, (helper) => helper) };
}

/** For a packaged application, which has its helpers in `resourcesPath`. */
export function simulatePackagedMicrophoneUsers(resourcesPath: string) {
  return writeHelpers(resourcesPath, (helper) => basename(helper));
}

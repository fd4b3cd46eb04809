import path from "node:path";

/*
 * Launch hardening replaces these variables for this process and its helper programs. The browser or editor that
 * a link opens is the user's own program and needs the user's values, and so does a relaunch, to pass them on.
 * Electron starts both with the environment that `process.env` has at that moment.
 */
const REPLACED_VARIABLES = ["NODE_ENV", "PATH", "SSH_AUTH_SOCK"] as const;

type Values = Partial<Record<(typeof REPLACED_VARIABLES)[number], string>>;

/** On Linux, `shell.openPath` can settle only when the opened program exits. */
const MAX_LAUNCH_MS = 5000;

let userValues: Values | undefined;
let hardenedValues: Values = {};
let launches = 0;

/** Call before the variables are replaced. macOS starts other programs without this process's environment. */
export function rememberUserEnvironment(): void {
  if (process.platform === "darwin") return;
  userValues = { ...readVariables(), PATH: withoutAppImageFolders(process.env.PATH) };
}

/**
 * An AppImage puts its own folders first in PATH. Once Zorbel has quit, they no longer exist, and anyone on this
 * computer could create them in /tmp, with programs that the user's browser or editor would then run.
 */
function withoutAppImageFolders(searchPath: string | undefined): string | undefined {
  const { APPDIR } = process.env;
  if (!APPDIR) return searchPath;
  const isOutside = (folder: string) => folder !== APPDIR && !folder.startsWith(`${APPDIR}/`);
  return searchPath?.split(path.delimiter).filter(isOutside).join(path.delimiter);
}

/** Calls `launch`, which starts a program of the user, with the user's environment. */
export async function withUserEnvironment<Result>(launch: () => Promise<Result>): Promise<Result> {
  if (!userValues) return launch();
  if (launches === 0) hardenedValues = readVariables();
  launches += 1;
  writeVariables(userValues);
  let isOver = false;
  const end = () => {
    if (isOver) return;
    isOver = true;
    launches -= 1;
    if (launches === 0) writeVariables(hardenedValues);
  };
  const timer = setTimeout(end, MAX_LAUNCH_MS);
  try {
    return await launch();
  } finally {
    clearTimeout(timer);
    end();
  }
}

/** The `env` for helper programs, which may start while the user's environment is in place. */
export function getHelperEnvironment(): NodeJS.ProcessEnv {
  return launches === 0 ? process.env : { ...process.env, ...hardenedValues };
}

function readVariables(): Values {
  return Object.fromEntries(REPLACED_VARIABLES.map((name) => [name, process.env[name]]));
}

function writeVariables(values: Values): void {
  for (const name of REPLACED_VARIABLES) {
    const value = values[name];
    if (value === undefined) delete process.env[name];
    else process.env[name] = value;
  }
}

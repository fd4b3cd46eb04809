import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import fs from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { app } from "electron";
import { MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("native-helper");

const SOURCE_EXTENSION = ".swift";

async function exists(file: string): Promise<boolean> {
  return fs.access(file).then(
    () => true,
    () => false,
  );
}

/**
 * Returns the path of a macOS helper. Packaged builds bundle it. Development builds compile it on demand,
 * with a hash of the source in the file name so that a stale binary is never used.
 */
export async function resolveNativeHelper(binaryName: string, sourceFileName: string): Promise<string> {
  const bundled = process.resourcesPath && path.join(process.resourcesPath, binaryName);
  if (bundled && (await exists(bundled))) return bundled;
  if (app.isPackaged) throw new Error(`Packaged app is missing the bundled ${binaryName} helper`);

  const source = await fs.readFile(
    path.join(app.getAppPath(), "app", sourceFileName + SOURCE_EXTENSION),
    "utf8",
  );
  const digits = createHash("sha256").update(source).digest("hex").slice(0, 16);
  const binary = path.join(app.getPath("userData"), "helpers", `${binaryName}-${digits}`);
  if (!(await exists(binary))) {
    logger.debug(`${binaryName} helper missing; compiling`);
    await compile(source, binary);
  }
  return binary;
}

async function compile(source: string, binary: string): Promise<void> {
  const sourceFile = binary + SOURCE_EXTENSION;
  const unfinished = `${binary}.${process.pid}.tmp`;
  await fs.mkdir(path.dirname(binary), { recursive: true });
  await fs.writeFile(sourceFile, source);
  await fs.rm(unfinished, { force: true });
  try {
    const args = ["--sdk", "macosx", "swiftc", "-O", sourceFile, "-o", unfinished];
    await promisify(execFile)("/usr/bin/xcrun", args, { timeout: MS_PER_MINUTE, killSignal: "SIGKILL" });
    await fs.chmod(unfinished, 0o755);
    await fs.rename(unfinished, binary);
  } finally {
    await fs.rm(unfinished, { force: true }).catch(() => {});
  }
}

/*
 * Gives a test a damaged copy of the build in a temporary folder, so that dist/ stays intact for
 * other tests.
 */
import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

/**
 * Copies the built application, overwrites the given files (null deletes one) and returns the copy's path.
 */
export function installBrokenApplication(
  test: { after(cleanUp: () => void): void },
  overrides: Record<string, string | null>,
): string {
  const appPath = mkdtempSync(join(tmpdir(), "zorbel-broken-"));
  // Registered before copying, so the folder is removed even if a later step throws.
  test.after(() => rmSync(appPath, { recursive: true, force: true }));
  const built = fileURLToPath(new URL("../../dist", import.meta.url));
  cpSync(built, appPath, { recursive: true, filter: (file) => !file.endsWith(".map") });
  for (const [name, contents] of Object.entries(overrides)) {
    // Without `force`, this throws if the file doesn't exist, which exposes an outdated name.
    if (contents === null) rmSync(join(appPath, "app", name));
    else writeFileSync(join(appPath, "app", name), contents);
  }
  return appPath;
}

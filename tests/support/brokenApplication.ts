import { cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

/** The path of an installation in which some files have other contents or, for null, are missing. */
export function installBrokenApplication(
  test: { after(cleanUp: () => void): void },
  damage: Record<string, string | null>,
): string {
  const appPath = mkdtempSync(join(tmpdir(), "zorbel-broken-"));
  test.after(() => rmSync(appPath, { recursive: true, force: true }));
  const built = fileURLToPath(new URL("../../dist", import.meta.url));
  cpSync(built, appPath, { recursive: true, filter: (file) => !file.endsWith(".map") });
  for (const [name, contents] of Object.entries(damage)) {
    if (contents === null) rmSync(join(appPath, "app", name));
    else writeFileSync(join(appPath, "app", name), contents);
  }
  return appPath;
}

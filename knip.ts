import { readdirSync } from "node:fs";
import { basename, dirname } from "node:path";

/* Finds exports, files and dependencies that nothing uses. Lists only the entry points that no import leads to. */

/** The script and the bridge script of each page are named after its folder. */
const pages = readdirSync("src/pages", { recursive: true, encoding: "utf8" })
  .filter((file) => /^[^.]+(\.bridge)?\.tsx?$/.test(basename(file)))
  .filter((file) => basename(file).split(".")[0] === dirname(file))
  .map((file) => `src/pages/${file.replaceAll("\\", "/")}`);

export default {
  entry: [
    "src/main.ts",
    "src/hostedPages/bridge/workspace.bridge.ts",
    ...pages,
    // npm commands, and scripts that they start or add to the build.
    "scripts/*.{ts,mjs}",
    "scripts/startLocally/reloadPages.ts",
    "scripts/test/{runTests,superviseTestFile}.ts",
    "{scripts,src,runtime,service,tests}/**/*.{test,bench}.{ts,tsx}",
    "tests/fixtures/**/*.{ts,js,cjs}",
    // Replaces the "electron" module.
    "runtime/electron.ts",
    // Bundled for pages when they are first requested.
    "runtime/engine/inPage/{bridgeWorld,pageWorld,toolWorld}.ts",
    "runtime/pages/screen/screen.ts",
    "service/pages/{offlineShell,workspace}.ts",
    "service/pages/account/{accountForms,returnToApp,workspaceLogin}.ts",
    "service/pages/playground/foreignFrame.ts",
  ],
  project: ["{scripts,src,runtime,service,tests}/**/*.{ts,tsx,js,cjs,mjs}"],
  // Started by scripts/test.ts, whose commands Knip cannot read.
  ignoreDependencies: ["@biomejs/biome"],
  // Programs of the operating system.
  ignoreBinaries: ["apt-get", "unshare"],
};

import { enableCompileCache, registerHooks } from "node:module";
import { fileURLToPath } from "node:url";
import { applyPlatformProfile } from "./platformProfile.ts";
import { runSettings } from "./settings.ts";

// TypeScript is made JavaScript once, not at every start of every test.
enableCompileCache(fileURLToPath(new URL("../node_modules/.cache/compiled", import.meta.url)));

// For `node --import`: in this process "electron" is the stand-in, for `import` and for `require` alike.
const replacements: Readonly<Record<string, string>> = {
  electron: new URL("./electron.ts", import.meta.url).href,
  "electron/main": new URL("./electron.ts", import.meta.url).href,
  "electron/common": new URL("./electron.ts", import.meta.url).href,
  "original-fs": "node:fs",
};

registerHooks({
  resolve(specifier, context, nextResolve) {
    const url = replacements[specifier];
    return url === undefined ? nextResolve(specifier, context) : { url, shortCircuit: true };
  },
});

applyPlatformProfile(runSettings());

import { enableCompileCache, registerHooks } from "node:module";
import { fileURLToPath } from "node:url";
import { applyPlatformProfile } from "./platformProfile.ts";
import { runSettings } from "./settings.ts";

// Cache compiled TypeScript so that each test process does not compile it again.
enableCompileCache(fileURLToPath(new URL("../node_modules/.cache/compiled", import.meta.url)));

// Loaded with `node --import`. Resolves "electron" to the stand-in for both `import` and `require`.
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

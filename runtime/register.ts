import { enableCompileCache, registerHooks } from "node:module";
import { applyPlatformProfile } from "./platformProfile.ts";
import { COMPILE_CACHE, runSettings } from "./settings.ts";

// Does nothing if the process was started with `COMPILE_CACHE`.
enableCompileCache(COMPILE_CACHE.NODE_COMPILE_CACHE);
// The application must not see it or pass it on.
delete process.env.NODE_COMPILE_CACHE;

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

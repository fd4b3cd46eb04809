/*
 * Builds the application into dist/ with esbuild, for the command line and for scripts that import
 * `build`. The imports are checked first; then the bundles, static files and package.json are made
 * in memory, in parallel, and merged into one map by path. Only after that is dist/ touched: files
 * whose contents differ are written and files that the map lacks are deleted. Errors in the source
 * surface as `BuildFailure`, which callers print, while other errors pass through.
 * `rebuildOnChange` repeats the whole process when src/ changes.
 */
import { existsSync, globSync, watch as watchFolder } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { build as bundle, formatMessages } from "esbuild";
import { findApplicationCode, findMisplacedImports } from "./whereCodeRuns.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
export const BUILT_APPLICATION = path.join(root, "dist");

/**
 * Used both for esbuild's "file" loader and for copying from the pages' folders, so an image can
 * arrive by both routes; `mapByPath` accepts that if the contents are equal.
 */
const STATIC_FILES = [".svg", ".png", ".ico", ".woff2", ".mp3", ".wav"];

/** What a person reads when the code doesn't build; `errors` are esbuild's messages. */
export class BuildFailure extends Error {
  /**
   * `errors` must have the form that `formatMessages` accepts, at least `{ text }`, whether they
   * come from esbuild or from the checks here.
   */
  constructor(errors) {
    super("Zorbel doesn't build");
    this.errors = errors;
  }

  async print() {
    const color = process.stderr.isTTY;
    console.error((await formatMessages(this.errors, { kind: "error", color })).join(""));
  }
}

/** The schema library's catalogue of languages would be four fifths of every bridge script; its texts are for logs. */
const withoutSchemaLanguages = {
  name: "without schema languages",
  // The first hook sends the catalogue to a namespace of its own, and the second answers there
  // with an empty module. Testing the importer leaves a `locales/index.js` of any other package
  // alone.
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /locales\/index\.js$/ }, ({ importer }) =>
      /[\\/]zod[\\/]/.test(importer) ? { path: "none", namespace: "schema languages" } : undefined,
    );
    onLoad({ filter: /.*/, namespace: "schema languages" }, () => ({ contents: "export {};" }));
  },
};

/**
 * `write: false` returns the output in memory, where it can be compared with dist/, and `metafile`
 * is what `bundleBridgeScripts` reads its imports from. Values under `define` are inserted as
 * code, hence the inner quotes. The release date is the UTC day of the build, so files that
 * contain it change from one day to the next.
 */
const optionsFor = ({ production }) => ({
  absWorkingDir: root,
  outdir: "dist/app",
  bundle: true,
  write: false,
  metafile: true,
  logLevel: "silent",
  minify: production,
  sourcemap: production ? false : "linked",
  external: ["electron"],
  loader: Object.fromEntries(STATIC_FILES.map((ending) => [ending, "file"])),
  assetNames: "[name]",
  define: {
    "process.env.NODE_ENV": production ? '"production"' : '"development"',
    APP_RELEASE_DATE: JSON.stringify(new Date().toISOString().slice(0, 10)),
  },
  plugins: [withoutSchemaLanguages],
  // A packaged launch sets the mode that its child processes inherit.
  logOverride: { "assign-to-define": "silent" },
});

/** Large and seldom needed: a file of its own, so that no start has to read it that doesn't import it. */
const SEPARATE_MODULE = "src/errorReporting/errorReportingClient.ts";

const loadsSeparately = {
  name: "loads separately",
  // Only `import()` is redirected to the separate file. For a static import the hook returns
  // undefined, and esbuild bundles the module into main.js as usual.
  setup({ onResolve }) {
    const name = path.basename(SEPARATE_MODULE, ".ts");
    onResolve({ filter: new RegExp(`/${name}\\.ts$`) }, ({ kind }) =>
      kind === "dynamic-import" ? { path: `./${name}.js`, external: true } : undefined,
    );
  },
};

/**
 * With a single entry point, esbuild puts the result directly in `outdir`, as
 * dist/app/errorReportingClient.js. That is the name `loadsSeparately` refers to from main.js
 * beside it, so the two must stay in step.
 */
async function bundleSeparateModule(options) {
  const { outputFiles } = await bundle({
    ...options,
    entryPoints: [SEPARATE_MODULE],
    platform: "node",
    format: "cjs",
  });
  return outputFiles;
}

/** One CommonJS file, in which a dynamic import is evaluated when it is reached and shares its modules' state. */
async function bundleMainProcess(options, watching) {
  if (!existsSync(path.join(root, "src/main.ts"))) return [];
  const imports = ["./src/main.ts", ...(watching ? ["./scripts/reloadPages.mjs"] : [])];
  // `outdir` is cleared because esbuild rejects it together with `outfile`. CommonJS has no
  // `import.meta`, so its `dirname` becomes `__dirname` and its `url` a constant that the banner
  // computes at the top of the file.
  const { outputFiles } = await bundle({
    ...options,
    plugins: [...options.plugins, loadsSeparately],
    // The separate file is required, like Electron itself, and so is there before the platform is ready.
    supported: { "dynamic-import": false },
    stdin: {
      contents: imports.map((file) => `import "${file}";`).join("\n"),
      resolveDir: root,
      sourcefile: "entry.js",
    },
    outdir: undefined,
    outfile: "dist/app/main.js",
    platform: "node",
    format: "cjs",
    define: { ...options.define, "import.meta.dirname": "__dirname", "import.meta.url": "bundleUrl" },
    banner: { js: 'const bundleUrl = require("node:url").pathToFileURL(__filename).href;' },
  });
  return outputFiles;
}

/**
 * Each page's script is named after its folder: src/pages/settings/settings.tsx becomes
 * app/settings.js. A folder without such a script adds no entry point.
 */
async function bundlePages(options, pages) {
  const entryPoints = pages.flatMap((page) =>
    [`src/pages/${page}/${page}.tsx`, `src/pages/${page}/${page}.ts`]
      .filter((file) => existsSync(path.join(root, file)))
      .map((file) => ({ in: file, out: page })),
  );
  if (entryPoints.length === 0) return [];
  const { outputFiles } = await bundle({ ...options, entryPoints, platform: "browser", format: "esm" });
  return outputFiles;
}

/** A sandboxed page's bridge script is a single file: it can require nothing but Electron. */
async function bundleBridgeScripts(options) {
  const scripts = findApplicationCode().filter((file) => file.endsWith(".bridge.ts"));
  if (scripts.length === 0) return [];
  const { outputFiles, metafile } = await bundle({
    ...options,
    entryPoints: scripts.map((file) => ({ in: file, out: path.basename(file, ".ts") })),
    platform: "browser",
    format: "cjs",
  });
  // A bridge script that another one imports is already contained in the importer's bundle, so its
  // own output is dropped. The comparison relies on `findApplicationCode` giving paths in the
  // metafile's form, relative to the root.
  const partsOfOthers = new Set(
    Object.values(metafile.inputs).flatMap(({ imports }) => imports.map((imported) => imported.path)),
  );
  const unneeded = scripts
    .filter((file) => partsOfOthers.has(file))
    .map((file) => path.join(BUILT_APPLICATION, "app", `${path.basename(file, ".ts")}.js`));
  // Matching by prefix also drops the source map, such as `name.bridge.js.map`.
  return outputFiles.filter((output) => !unneeded.some((script) => output.path.startsWith(script)));
}

/** Pages' documents, icons and fonts, under the names they have in the page's folder. */
async function readStaticFiles(pages) {
  const found = [];
  for (const page of pages) {
    const folder = path.join(root, "src/pages", page);
    // `name` is relative to the page's folder, so src/pages/settings/fonts/a.woff2 becomes
    // app/fonts/a.woff2. Pages thus share one folder, and two different files of the same name
    // make `mapByPath` fail.
    for (const name of await readdir(folder, { recursive: true })) {
      if (![".html", ...STATIC_FILES].includes(path.extname(name))) continue;
      found.push({
        path: path.join(BUILT_APPLICATION, "app", name),
        contents: await readFile(path.join(folder, name)),
      });
    }
  }
  return found;
}

/** The images of the window, the taskbar and the tray. A package has its icon of macOS from the packager. */
async function readImages({ production }) {
  const patterns = ["images/icon.ico", "images/{taskbar,tray}/**/*.*"];
  const places = globSync(patterns, { cwd: root }).map((file) => [file, path.join("app", file)]);
  if (!production) places.push(["images/icon.icns", "build/icon.icns"]);
  return Promise.all(
    places.map(async ([from, to]) => ({
      path: path.join(BUILT_APPLICATION, to),
      contents: await readFile(path.join(root, from)),
    })),
  );
}

/**
 * Copies only the fields that the built application needs, leaving out scripts and dependencies.
 * `main` is relative to dist/.
 */
async function describePackage() {
  const { name, productName, version, description, desktopName } = JSON.parse(
    await readFile(path.join(root, "package.json"), "utf8"),
  );
  const shipped = { name, productName, version, description, desktopName, main: "app/main.js" };
  return {
    path: path.join(BUILT_APPLICATION, "package.json"),
    contents: Buffer.from(`${JSON.stringify(shipped, null, 2)}\n`),
  };
}

async function makeFiles({ production, watching }) {
  const misplaced = await findMisplacedImports();
  if (misplaced.length > 0) throw new BuildFailure(misplaced);
  const options = optionsFor({ production });
  const pagesFolder = path.join(root, "src/pages");
  const pages = existsSync(pagesFolder)
    ? (await readdir(pagesFolder, { withFileTypes: true }))
        .filter((entry) => entry.isDirectory())
        .map(({ name }) => name)
    : [];
  // Some of these give a list and `describePackage` a single file; `flat()` evens that out.
  const made = await Promise.all([
    bundleMainProcess(options, watching),
    bundleSeparateModule(options),
    bundlePages(options, pages),
    bundleBridgeScripts(options),
    readStaticFiles(pages),
    readImages({ production }),
    describePackage(),
  ]);
  return made.flat();
}

/**
 * Several bundles may emit the same asset, which is fine while the bytes agree. Otherwise the last
 * one would silently win, so the build stops instead.
 */
function mapByPath(files) {
  const byPath = new Map();
  for (const { path: file, contents } of files) {
    const other = byPath.get(file);
    if (other && !other.equals(contents)) {
      throw new BuildFailure([
        { text: `Two different files would be built as ${path.relative(root, file)}` },
      ]);
    }
    byPath.set(file, Buffer.from(contents));
  }
  return byPath;
}

async function writeWhatChanged(files) {
  const changed = [];
  for (const [file, contents] of files) {
    // A file that can't be read counts as absent and is written.
    const present = await readFile(file).catch(() => undefined);
    if (present?.equals(contents)) continue;
    await mkdir(path.dirname(file), { recursive: true });
    // A running application never reads half a file.
    const unfinished = `${file}.${process.pid}.part`;
    await writeFile(unfinished, contents);
    await rename(unfinished, file);
    // Forward slashes on every platform, so callers can compare names without regard to Windows.
    changed.push(path.relative(BUILT_APPLICATION, file).replaceAll(path.sep, "/"));
  }
  return changed;
}

/**
 * Runs after the writing, when dist/ is sure to exist. Files ending in `.part` are spared, since
 * another build may be about to rename them. Only files are deleted, so emptied folders remain.
 */
async function removeLeftovers(files) {
  for (const entry of await readdir(BUILT_APPLICATION, { recursive: true, withFileTypes: true })) {
    const file = path.join(entry.parentPath ?? entry.path, entry.name);
    if (entry.isFile() && !files.has(file) && !file.endsWith(".part")) await rm(file, { force: true });
  }
}

/**
 * Builds the application into dist/ and tells which of its files changed.
 * @returns {Promise<string[]>} relative to dist/
 */
export async function build({ production = false, watching = false } = {}) {
  try {
    // Everything is made and checked before the first write, so source that doesn't build leaves
    // the previous dist/ as it was.
    const files = mapByPath(await makeFiles({ production, watching }));
    const changed = await writeWhatChanged(files);
    await removeLeftovers(files);
    return changed;
  } catch (failure) {
    // esbuild's own failures carry `errors` and are wrapped; anything without them, such as a
    // failed write, is thrown on unchanged.
    if (failure instanceof BuildFailure || !failure.errors) throw failure;
    throw new BuildFailure(failure.errors);
  }
}

/** Builds again whenever the source changed, after a first `build`; a failure is printed and waits for the next change. */
export function rebuildOnChange(options, onBuilt) {
  // Each rebuild is chained to the one before, so two never write to dist/ at the same time.
  let building = Promise.resolve();
  let pause;
  const rebuild = async () => {
    try {
      const changed = await build({ ...options, watching: true });
      // An edit that leaves the output identical, such as to a comment in a minified build,
      // doesn't call `onBuilt`.
      if (changed.length > 0) await onBuilt(changed);
    } catch (failure) {
      if (!(failure instanceof BuildFailure)) throw failure;
      await failure.print();
    }
  };
  // Every event restarts the 50 ms wait, so saves at 0, 20 and 40 ms lead to one build at about 90
  // ms.
  const watcher = watchFolder(path.join(root, "src"), { recursive: true }, () => {
    clearTimeout(pause);
    pause = setTimeout(() => {
      building = building.then(rebuild);
    }, 50);
  });
  // Cancels a waiting rebuild and stops watching; one that has already started still finishes.
  return () => {
    clearTimeout(pause);
    watcher.close();
  };
}

async function runFromCommandLine() {
  const options = {
    production: process.argv.includes("--production"),
    watching: process.argv.includes("--watch"),
  };
  const started = performance.now();
  try {
    await build(options);
    console.log(`Built dist/ in ${Math.round(performance.now() - started)} ms.`);
  } catch (failure) {
    if (!(failure instanceof BuildFailure)) throw failure;
    await failure.print();
    // While watching, a failed first build isn't final: the process stays alive and tries again at
    // the next change.
    if (!options.watching) process.exitCode = 1;
  }
  if (options.watching) rebuildOnChange(options, (changed) => console.log(`Built ${changed.join(", ")}`));
}

// True only when this script is started directly, so importing `build` from another script doesn't
// trigger a build.
if (process.argv[1] === fileURLToPath(import.meta.url)) await runFromCommandLine();

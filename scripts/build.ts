import { existsSync, globSync, watch as watchFolder } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { build as bundle, type BuildOptions as EsbuildOptions, type Plugin, transform } from "esbuild";
import { BuildFailure, isEsbuildFailure } from "./build/buildFailure.ts";
import { findApplicationCode, findImportViolations } from "./build/checkImports.ts";
import { REPOSITORY } from "./repository.ts";

export const BUILT_APPLICATION = path.join(REPOSITORY, "dist");

const STATIC_FILES = [".svg", ".png", ".ico", ".woff2", ".mp3", ".wav"];

export interface BuildOptions {
  readonly production?: boolean;
  /** Adds `reloadPages.ts` to the main process. */
  readonly watching?: boolean;
  /** Adds the hooks that `npm start` needs on Electron to the main process. */
  readonly startsOnElectron?: boolean;
  /** The folder to write to, in place of dist/. Other files in it are deleted. */
  readonly into?: string;
}

type BundleOptions = ReturnType<typeof optionsFor>;

interface BuiltFile {
  readonly path: string;
  readonly contents: Uint8Array;
}

/** Leaves out Zod's locales, which would be 80% of every bridge script. Zod's messages are only logged. */
const withoutZodLocales: Plugin = {
  name: "without Zod locales",
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /locales\/index\.js$/ }, ({ importer }) =>
      /[\\/]zod[\\/]/.test(importer) ? { path: "none", namespace: "zod-locales" } : undefined,
    );
    onLoad({ filter: /.*/, namespace: "zod-locales" }, () => ({ contents: "export {};" }));
  },
};

const optionsFor = (production: boolean) =>
  ({
    absWorkingDir: REPOSITORY,
    outdir: "dist/app",
    bundle: true,
    write: false,
    metafile: true,
    logLevel: "silent",
    minify: production,
    sourcemap: production ? false : "linked",
    external: ["electron"],
    loader: Object.fromEntries(STATIC_FILES.map((ending) => [ending, "file" as const])),
    assetNames: "[name]",
    define: {
      "process.env.NODE_ENV": production ? '"production"' : '"development"',
      "process.env.ZORBEL_LINUX_UPDATE_PUBLIC_KEY": JSON.stringify(
        process.env.ZORBEL_LINUX_UPDATE_PUBLIC_KEY ?? "",
      ),
      APP_RELEASE_DATE: JSON.stringify(new Date().toISOString().slice(0, 10)),
    },
    plugins: [withoutZodLocales],
    // A packaged launch assigns `process.env.NODE_ENV` on purpose, for its child processes to inherit.
    logOverride: { "assign-to-define": "silent" },
  }) satisfies EsbuildOptions;

/** Large and not always needed, so each gets its own bundle, which is only read when it is imported. */
const SEPARATE_MODULES = ["src/errorReporting/errorReportingClient.ts", "src/updates/updateClient.ts"];

const loadsSeparately: Plugin = {
  name: "loads separately",
  setup({ onResolve }) {
    for (const name of SEPARATE_MODULES.map((file) => path.basename(file, ".ts"))) {
      onResolve({ filter: new RegExp(`/${name}\\.ts$`) }, ({ kind }) =>
        kind === "dynamic-import" ? { path: `./${name}.js`, external: true } : undefined,
      );
    }
  },
};

async function bundleSeparateModules(options: BundleOptions): Promise<BuiltFile[]> {
  const { outputFiles } = await bundle({
    ...options,
    entryPoints: SEPARATE_MODULES,
    entryNames: "[name]",
    platform: "node",
    format: "cjs",
  });
  return outputFiles;
}

/**
 * Builds app/main.js, and a file for each part that is imported dynamically, which is only compiled once it is
 * needed. esbuild can only split ES modules, so the files are converted to CommonJS afterwards.
 */
async function bundleMainProcess(
  options: BundleOptions,
  { watching, startsOnElectron }: BuildOptions,
): Promise<BuiltFile[]> {
  if (!existsSync(path.join(REPOSITORY, "src/main.ts"))) return [];
  const imports = [
    ...(startsOnElectron
      ? ["./scripts/startLocally/followStarter.ts", "./scripts/startLocally/openPlainPages.ts"]
      : []),
    "./src/main.ts",
    ...(watching ? ["./scripts/startLocally/reloadPages.ts"] : []),
  ];
  const sourcemap = options.sourcemap && "inline";
  const { outputFiles } = await bundle({
    ...options,
    sourcemap,
    plugins: [...options.plugins, loadsSeparately],
    stdin: {
      contents: imports.map((file) => `import "${file}";`).join("\n"),
      resolveDir: REPOSITORY,
      sourcefile: "entry.js",
    },
    entryNames: "main",
    chunkNames: "main-[name]-[hash]",
    platform: "node",
    format: "esm",
    splitting: true,
    define: { ...options.define, "import.meta.dirname": "__dirname" },
  });
  return Promise.all(
    outputFiles.map(async (file) => {
      if (!file.path.endsWith(".js")) return file;
      const { code } = await transform(file.text, {
        format: "cjs",
        platform: "node",
        minify: options.minify,
        sourcemap,
        // Turns `import()` into `require()`, so that a separate module has loaded before Electron's 'ready'.
        supported: { "dynamic-import": false },
      });
      return { path: file.path, contents: Buffer.from(code) };
    }),
  );
}

/** This page loads its dynamic imports from separate files. Every other page is a single script. */
const PAGE_WITH_CHUNKS = "overlay";

async function bundlePages(options: BundleOptions, pages: string[]): Promise<BuiltFile[]> {
  const entryPoints = pages.flatMap((page) =>
    [`src/pages/${page}/${page}.tsx`, `src/pages/${page}/${page}.ts`]
      .filter((file) => existsSync(path.join(REPOSITORY, file)))
      .map((file) => ({ in: file, out: page })),
  );
  const builds = [false, true].map((splitting) =>
    bundle({
      ...options,
      entryPoints: entryPoints.filter(({ out }) => (out === PAGE_WITH_CHUNKS) === splitting),
      platform: "browser",
      format: "esm",
      splitting,
      chunkNames: `${PAGE_WITH_CHUNKS}-[name]-[hash]`,
    }),
  );
  return (await Promise.all(builds)).flatMap(({ outputFiles }) => outputFiles);
}

/** Builds each bridge script as a single file, because a sandboxed preload can only require "electron". */
async function bundleBridgeScripts(options: BundleOptions): Promise<BuiltFile[]> {
  const scripts = findApplicationCode().filter((file) => file.endsWith(".bridge.ts"));
  if (scripts.length === 0) return [];
  const { outputFiles, metafile } = await bundle({
    ...options,
    entryPoints: scripts.map((file) => ({ in: file, out: path.basename(file, ".ts") })),
    platform: "browser",
    format: "cjs",
  });
  const importedByOthers = new Set(
    Object.values(metafile.inputs).flatMap(({ imports }) => imports.map((imported) => imported.path)),
  );
  const unneeded = scripts
    .filter((file) => importedByOthers.has(file))
    .map((file) => path.join(BUILT_APPLICATION, "app", `${path.basename(file, ".ts")}.js`));
  return outputFiles.filter((output) => !unneeded.some((script) => output.path.startsWith(script)));
}

/** Reads the pages' HTML, icons and fonts. Each keeps its path relative to its page's folder. */
async function readStaticFiles(pages: string[]): Promise<BuiltFile[]> {
  const found: BuiltFile[] = [];
  for (const page of pages) {
    const folder = path.join(REPOSITORY, "src/pages", page);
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

/** Reads the icons and the packaged settings. In a production build, electron-builder adds the macOS icon. */
async function readResources(production: boolean): Promise<BuiltFile[]> {
  const patterns = ["images/icon.ico", "images/{taskbar,thumbar,tray}/**/*.*"];
  const places = globSync(patterns, { cwd: REPOSITORY }).map((file): [string, string] => [
    file,
    path.join("app", file),
  ]);
  if (production) places.push(["packaging/overridden-settings.json", "overridden-settings.json"]);
  else places.push(["images/icon.icns", "build/icon.icns"]);
  return Promise.all(
    places.map(async ([from, to]) => ({
      path: path.join(BUILT_APPLICATION, to),
      contents: await readFile(path.join(REPOSITORY, from)),
    })),
  );
}

async function createPackageJson(): Promise<BuiltFile> {
  const { name, productName, version, description, desktopName } = JSON.parse(
    await readFile(path.join(REPOSITORY, "package.json"), "utf8"),
  );
  // Without "type", Node.js may parse the whole main script just to learn its format.
  const format = { type: "commonjs", main: "app/main.js" };
  const shipped = { name, productName, version, description, desktopName, ...format };
  return {
    path: path.join(BUILT_APPLICATION, "package.json"),
    contents: Buffer.from(`${JSON.stringify(shipped, null, 2)}\n`),
  };
}

async function makeFiles({ production = false, ...additions }: BuildOptions): Promise<BuiltFile[]> {
  const violations = await findImportViolations();
  if (violations.length > 0) throw new BuildFailure(violations);
  const options = optionsFor(production);
  const pagesFolder = path.join(REPOSITORY, "src/pages");
  const pages = existsSync(pagesFolder)
    ? (await readdir(pagesFolder, { withFileTypes: true }))
        .filter((entry) => entry.isDirectory())
        .map(({ name }) => name)
    : [];
  const made = await Promise.all([
    bundleMainProcess(options, additions),
    bundleSeparateModules(options),
    bundlePages(options, pages),
    bundleBridgeScripts(options),
    readStaticFiles(pages),
    readResources(production),
    createPackageJson(),
  ]);
  return made.flat();
}

/** Returns the files' contents by their paths relative to the built application. */
function mapByPath(files: BuiltFile[]): Map<string, Buffer> {
  const byPath = new Map<string, Buffer>();
  for (const { path: built, contents } of files) {
    const file = path.relative(BUILT_APPLICATION, built);
    const other = byPath.get(file);
    if (other && !other.equals(contents)) {
      throw new BuildFailure([{ text: `Two different files would be built as ${file}` }]);
    }
    byPath.set(file, Buffer.from(contents));
  }
  return byPath;
}

async function writeChangedFiles(files: Map<string, Buffer>, folder: string): Promise<string[]> {
  const changed: string[] = [];
  for (const [name, contents] of files) {
    const file = path.join(folder, name);
    const present = await readFile(file).catch(() => undefined);
    if (present?.equals(contents)) continue;
    await mkdir(path.dirname(file), { recursive: true });
    // Write and rename, so that a running application never reads a partial file.
    const unfinished = `${file}.${process.pid}.part`;
    await writeFile(unfinished, contents);
    await rename(unfinished, file);
    changed.push(name.replaceAll(path.sep, "/"));
  }
  return changed;
}

async function removeLeftovers(files: Map<string, Buffer>, folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const file = path.join(entry.parentPath, entry.name);
    if (entry.isFile() && !files.has(path.relative(folder, file)) && !file.endsWith(".part"))
      await rm(file, { force: true });
  }
}

/** Builds the application. Returns the files that changed, relative to its folder. */
export async function build({ into = BUILT_APPLICATION, ...options }: BuildOptions = {}): Promise<string[]> {
  try {
    const files = mapByPath(await makeFiles(options));
    const changed = await writeChangedFiles(files, into);
    await removeLeftovers(files, into);
    return changed;
  } catch (failure) {
    if (failure instanceof BuildFailure || !isEsbuildFailure(failure)) throw failure;
    throw new BuildFailure(failure.errors);
  }
}

/** Rebuilds whenever src/ changes, until the returned function is called. Build errors are only printed. */
export function rebuildOnChange(options: BuildOptions, onBuilt: (changed: string[]) => void): () => void {
  let building = Promise.resolve();
  let debounceTimer: NodeJS.Timeout | undefined;
  const rebuild = async () => {
    try {
      const changed = await build({ ...options, watching: true });
      if (changed.length > 0) onBuilt(changed);
    } catch (failure) {
      if (!(failure instanceof BuildFailure)) throw failure;
      await failure.print();
    }
  };
  const watcher = watchFolder(path.join(REPOSITORY, "src"), { recursive: true }, () => {
    clearTimeout(debounceTimer);
    debounceTimer = setTimeout(() => {
      building = building.then(rebuild);
    }, 50);
  });
  return () => {
    clearTimeout(debounceTimer);
    watcher.close();
  };
}

async function runFromCommandLine(): Promise<void> {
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
    if (!options.watching) process.exitCode = 1;
  }
  if (options.watching) rebuildOnChange(options, (changed) => console.log(`Built ${changed.join(", ")}`));
}

if (import.meta.main) await runFromCommandLine();

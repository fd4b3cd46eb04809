/*
 * Finds imports that can't work in the process where the importing file runs. A file's place
 * follows from its path and suffix alone; packages are judged by lists of names, relative imports
 * by the place of their target. To find the imports, esbuild bundles the application with a plugin
 * that passes each of them to `whyImportIsMisplaced` and turns the answer into a build error.
 * Nothing is written: the errors are the result.
 */
import { readdirSync } from "node:fs";
import { builtinModules } from "node:module";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";

const root = fileURLToPath(new URL("..", import.meta.url));

/**
 * `runs` completes a sentence of the error message, and `mayImport` lists the places that a
 * relative import may lead to.
 */
const PLACES = {
  anywhere: { runs: "runs anywhere", mayImport: ["anywhere"] },
  main: { runs: "runs in the main process", mayImport: ["main", "anywhere"] },
  bridge: { runs: "is a page's bridge script", mayImport: ["bridge", "anywhere"] },
  page: { runs: "runs in a page", mayImport: ["page", "anywhere"] },
  outside: { runs: "is no part of the application", mayImport: [] },
};

const PURE_PACKAGES = ["zod", "i18next", "jotai/vanilla"];
const PAGE_PACKAGES = ["react", "react-dom", "react-aria-components", "jotai"];

/** True for tests, benchmarks and their support code. */
const isTest = (file) => /\.(test|bench)\.tsx?$|^src\/testing\//.test(file);

/**
 * The suffixes are tested before the folder, so src/pages/rootWindow/rootWindow.bridge.ts is a
 * bridge script, not page code.
 */
function placeOf(file) {
  if (!file.startsWith("src/") || isTest(file)) return "outside";
  if (file.endsWith(".shared.ts")) return "anywhere";
  if (file.endsWith(".bridge.ts")) return "bridge";
  return file.startsWith("src/pages/") ? "page" : "main";
}

/**
 * The slash keeps the match to whole names: "react" covers "react/jsx-runtime" but not
 * "react-dom".
 */
const isFrom = (packages, specifier) =>
  packages.some((name) => specifier === name || specifier.startsWith(`${name}/`));

/**
 * Returns the clause that ends the error message. Pure packages must come first: "jotai/vanilla"
 * also matches "jotai" among the page packages and would otherwise be refused in the main process.
 */
function whyPackageIsMisplaced(place, specifier) {
  if (isFrom(PURE_PACKAGES, specifier)) return undefined;
  if (specifier.startsWith("node:") || builtinModules.includes(specifier)) {
    return place === "main" ? undefined : "which only the main process has";
  }
  if (isFrom(["electron"], specifier)) {
    return place === "main" || place === "bridge"
      ? undefined
      : "which only the main process and bridge scripts have";
  }
  // Shared files accept only listed packages, whereas elsewhere an unlisted package passes.
  if (place === "anywhere") return `which isn't known to run anywhere (${PURE_PACKAGES.join(", ")} are)`;
  return place !== "page" && isFrom(PAGE_PACKAGES, specifier) ? "which only pages have" : undefined;
}

/**
 * `target` is the place of an imported file, and undefined for a package.
 */
function adviceFor(place, target) {
  if (target === "outside") return "What the application needs lives in src/.";
  if (place === "anywhere")
    return "Drop .shared from its name, or move what it needs into a .shared.ts file.";
  const partner = { main: "the page", page: "the main process", bridge: "the main process" }[place];
  return `Ask ${partner} over a channel, or move what both need into a .shared.ts file.`;
}

/**
 * Why `file` can't import `specifier`, for the person who wrote the import; undefined when it can.
 * @param {string} file relative to the repository, with "/"
 */
export function whyImportIsMisplaced(file, specifier) {
  const place = placeOf(file);
  if (!specifier.startsWith(".")) {
    const reason = whyPackageIsMisplaced(place, specifier);
    return (
      reason &&
      `${file} ${PLACES[place].runs} and can't import "${specifier}", ${reason}. ${adviceFor(place)}`
    );
  }
  const isCode = /\.tsx?$/.test(specifier);
  // From src/app/start.ts, "../../runtime/settings.ts" becomes runtime/settings.ts, which lies
  // outside src/ and is refused. Stylesheets and other files without a .ts or .tsx ending pass.
  const target = path.posix.join(path.posix.dirname(file), specifier);
  const targetPlace = placeOf(target);
  if (!isCode || PLACES[place].mayImport.includes(targetPlace)) return undefined;
  return `${file} ${PLACES[place].runs} and can't import ${target}, which ${PLACES[targetPlace].runs}. ${adviceFor(place, targetPlace)}`;
}

/** The application's own code, relative to the repository: src/ without its tests. */
export function findApplicationCode() {
  return readdirSync(path.join(root, "src"), { recursive: true })
    .map((file) => `src/${file.replaceAll(path.sep, "/")}`)
    .filter((file) => /\.tsx?$/.test(file) && !isTest(file))
    .sort();
}

/**
 * Every import of the application that breaks the rule, as esbuild messages with their place in the file.
 * Type-only imports are gone before code runs, so they may cross.
 */
export async function findMisplacedImports() {
  const judgeImports = {
    name: "where code runs",
    setup({ onResolve }) {
      onResolve({ filter: /.*/ }, ({ kind, importer, path: specifier }) => {
        // An entry point is named by the build itself, so there is no importing file to judge.
        if (kind === "entry-point") return undefined;
        const file = path.relative(root, importer).replaceAll(path.sep, "/");
        const text = whyImportIsMisplaced(file, specifier);
        // `external` stops esbuild from following the import; the target is still checked, as an
        // entry point of its own. esbuild adds the import's location to the error.
        return { external: true, errors: text ? [{ text }] : [] };
      });
    },
  };
  try {
    await build({
      absWorkingDir: root,
      entryPoints: findApplicationCode(),
      bundle: true,
      write: false,
      outdir: "dist",
      format: "esm",
      logLevel: "silent",
      plugins: [judgeImports],
    });
    return [];
  } catch (failure) {
    // A failed build carries its messages in `errors`; anything else is an unexpected fault and is
    // passed on.
    if (!failure.errors) throw failure;
    return failure.errors;
  }
}

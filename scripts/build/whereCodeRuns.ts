/*
 * Decides from names alone whether a file may import something. The importing file's path gives
 * the place it runs in; a specifier that starts with a dot is resolved to a file with a place of
 * its own, and any other is looked up as a package. A refusal is a sentence joined from the
 * place's description, the reason and some advice, while undefined means that the import is
 * allowed.
 */
import { builtinModules } from "node:module";
import path from "node:path";

type Place = "anywhere" | "main" | "bridge" | "page" | "outside";

/**
 * No list contains outside, so application code can't import tests or files beyond src/. Shared
 * code may import only shared code, since it has to work wherever its importers run.
 */
const PLACES: Record<Place, { runs: string; mayImport: Place[] }> = {
  anywhere: { runs: "runs anywhere", mayImport: ["anywhere"] },
  main: { runs: "runs in the main process", mayImport: ["main", "anywhere"] },
  bridge: { runs: "is a page's bridge script", mayImport: ["bridge", "anywhere"] },
  page: { runs: "runs in a page", mayImport: ["page", "anywhere"] },
  outside: { runs: "is not part of the application", mayImport: [] },
};

const PURE_PACKAGES = ["@noble/hashes", "zod", "i18next", "jotai/vanilla"];
const PAGE_PACKAGES = ["react", "react-dom", "react-aria-components", "jotai"];

/** True for tests, benchmarks and their support code. */
export const isTestCode = (file: string) => /\.(test|bench)\.tsx?$|^src\/testing\//.test(file);

function placeOf(file: string): Place {
  // The order of these checks matters: src/pages/a.test.ts is outside although it lies in pages,
  // and src/pages/kit/b.shared.ts is anywhere because its ending counts before its folder.
  if (!file.startsWith("src/") || isTestCode(file)) return "outside";
  if (file.endsWith(".shared.ts")) return "anywhere";
  if (file.endsWith(".bridge.ts")) return "bridge";
  return file.startsWith("src/pages/") ? "page" : "main";
}

/**
 * The slash keeps react from matching react-dom, while react-dom/client still counts as react-dom.
 */
const isFrom = (packages: string[], specifier: string) =>
  packages.some((name) => specifier === name || specifier.startsWith(`${name}/`));

function explainUnavailablePackage(place: Place, specifier: string): string | undefined {
  if (isFrom(PURE_PACKAGES, specifier)) return undefined;
  if (specifier.startsWith("node:") || builtinModules.includes(specifier)) {
    return place === "main" ? undefined : "which only the main process has";
  }
  if (isFrom(["electron"], specifier)) {
    return place === "main" || place === "bridge"
      ? undefined
      : "which only the main process and bridge scripts have";
  }
  // Shared code needs a package from the pure list, so this comes before the page packages. In the
  // other places a package on no list passes.
  if (place === "anywhere") return `which isn't known to run anywhere (${PURE_PACKAGES.join(", ")} are)`;
  return place !== "page" && isFrom(PAGE_PACKAGES, specifier) ? "which only pages have" : undefined;
}

function adviceFor(place: Place, target?: Place): string {
  if (target === "outside") return "Move the code that the application needs into src/, outside the tests.";
  if (place === "anywhere")
    return "Drop .shared from its name, or move what it needs into a .shared.ts file.";
  const otherSide = place === "main" ? "the page" : "the main process";
  return `Call ${otherSide} over an IPC channel, or move the code that both need into a .shared.ts file.`;
}

/**
 * Returns an error message if the import is not available in the process that `file` runs in.
 * @param file the importing file, relative to the repository and with forward slashes
 */
export function findProcessViolation(file: string, specifier: string): string | undefined {
  const place = placeOf(file);
  if (!specifier.startsWith(".")) {
    const reason = explainUnavailablePackage(place, specifier);
    return (
      reason &&
      `${file} ${PLACES[place].runs} and can't import "${specifier}", ${reason}. ${adviceFor(place)}`
    );
  }
  // esbuild resolves "./a" and "./a.js" to a.ts, which would hide the real file from these rules.
  if (/\.jsx?$|(^|\/)([^./]*|\.\.?)$|\.(shared|bridge|test|bench)$/.test(specifier)) {
    // This also catches ./urls.shared, whose last part would otherwise pass for the ending of a
    // file that isn't code, and such files are let through below.
    return `${file} must import "${specifier}" by its real file name, including .ts or .tsx.`;
  }
  const isCode = /\.tsx?$/.test(specifier);
  const target = path.posix.join(path.posix.dirname(file), specifier);
  const targetPlace = placeOf(target);
  if (!isCode || PLACES[place].mayImport.includes(targetPlace)) return undefined;
  return `${file} ${PLACES[place].runs} and can't import ${target}, which ${PLACES[targetPlace].runs}. ${adviceFor(place, targetPlace)}`;
}

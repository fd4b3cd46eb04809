import { readdirSync } from "node:fs";
import path from "node:path";
import { build, type PartialMessage, type Plugin } from "esbuild";
import { REPOSITORY } from "../repository.ts";
import { isEsbuildFailure } from "./buildFailure.ts";
import { findLayerViolation, findUnlistedLayer } from "./layers.ts";
import { findProcessViolation, isTestCode } from "./whereCodeRuns.ts";

const ALL_FILES = "<all files>";

/** Lists the TypeScript files of src/ without tests and test support, relative to the repository. */
export function findApplicationCode(root = REPOSITORY): string[] {
  return readdirSync(path.join(root, "src"), { recursive: true, encoding: "utf8" })
    .map((file) => `src/${file.replaceAll(path.sep, "/")}`)
    .filter((file) => /\.tsx?$/.test(file) && !isTestCode(file))
    .sort();
}

/**
 * Checks every import of the application against the layer order and the rule about file endings. Returns the
 * violations as esbuild messages. Type-only imports are exempt: esbuild drops them without resolving them.
 */
export async function findImportViolations(root = REPOSITORY): Promise<PartialMessage[]> {
  const checkImports: Plugin = {
    name: "import rules",
    setup({ onResolve }) {
      onResolve({ filter: /.*/ }, ({ kind, importer, path: specifier }) => {
        if (kind === "entry-point" || importer.endsWith(ALL_FILES)) return undefined;
        const file = path.relative(root, importer).replaceAll(path.sep, "/");
        const text = findProcessViolation(file, specifier) ?? findLayerViolation(file, specifier);
        return { external: true, errors: text ? [{ text }] : [] };
      });
    },
  };
  const files = findApplicationCode(root);
  const unlisted = files.flatMap((file) => findUnlistedLayer(file) ?? []).map((text) => ({ text }));
  try {
    await build({
      absWorkingDir: root,
      // One entry point for all files, because esbuild links each entry point separately.
      stdin: {
        contents: files.map((file) => `import "./${file}";`).join("\n"),
        resolveDir: root,
        sourcefile: ALL_FILES,
      },
      bundle: true,
      write: false,
      outdir: "dist",
      format: "esm",
      logLevel: "silent",
      plugins: [checkImports],
    });
    return unlisted;
  } catch (error) {
    if (!isEsbuildFailure(error)) throw error;
    return [...unlisted, ...error.errors];
  }
}

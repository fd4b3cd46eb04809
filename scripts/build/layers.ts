import path from "node:path";

/**
 * The top-level entries of src/, lowest first. A file may import from its own entry and from those before it.
 * ARCHITECTURE.md says what belongs in each.
 */
const LAYERS = [
  // Foundation
  ...["lang", "logging", "palvixProtocol", "i18n", "platform", "lifecycle", "ipc"],
  // Data
  ...["servers", "store", "state", "errorReporting"],
  // Shell
  ...["workspaceContents", "rootWindow", "serverView"],
  // Features
  ...["palvix", "notifications", "calls", "screenSharing", "external-meeting", "computer-control", "updates"],
  // Composition
  ...["hostedPages", "ui", "app", "main.ts"],
  // Last, so that nothing else can import it.
  "pages",
];

const layerOf = (file: string) => (file.startsWith("src/") ? file.split("/")[1] : undefined);

/** Returns an error message if `file` is in a top-level folder that has no place in the order. */
export function findUnlistedLayer(file: string): string | undefined {
  const layer = layerOf(file);
  if (layer === undefined || LAYERS.includes(layer)) return undefined;
  return `src/${layer} is not a known layer. Move ${file} into one, or add "${layer}" to LAYERS in scripts/build/layers.ts and to ARCHITECTURE.md.`;
}

/**
 * Returns an error message if the import points to a higher layer.
 * @param file the importing file, relative to the repository and with forward slashes
 */
export function findLayerViolation(file: string, specifier: string): string | undefined {
  if (!specifier.startsWith(".")) return undefined;
  const target = path.posix.join(path.posix.dirname(file), specifier);
  const [from, to] = [layerOf(file), layerOf(target)];
  if (from === undefined || to === undefined || !LAYERS.includes(from)) return undefined;
  if (LAYERS.indexOf(to) <= LAYERS.indexOf(from)) return undefined;
  return (
    `${file} can't import ${target}: src/${to} is a higher layer than src/${from}. ` +
    "Move the shared code down, move the caller up, dispatch an action that the higher layer subscribes to, " +
    'or pass a callback in from src/app/start.ts. Types can be imported with "import type". ' +
    'See "Layers" in ARCHITECTURE.md.'
  );
}

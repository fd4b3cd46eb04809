import { globSync } from "node:fs";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { build } from "./build.mjs";
import "../runtime/register.ts";

const root = fileURLToPath(new URL("..", import.meta.url));

// Each exports a default function that measures and gives a list of { name, ratio, detail }.
const files = globSync(["src/**/*.bench.ts", "tests/**/*.bench.ts"], { cwd: root }).sort();
const selection = process.argv.slice(2);

// What people wait for is the build that ships.
await build({ production: true });
for (const file of files) {
  if (selection.length > 0 && !selection.some((part) => file.includes(part))) continue;
  const { default: measure } = await import(pathToFileURL(path.join(root, file)).href);
  for (const { name, ratio, detail } of await measure()) {
    console.log(`${ratio.toFixed(2).padStart(7)} ×  ${name}\n${" ".repeat(11)}${detail}`);
  }
}

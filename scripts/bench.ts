import { globSync } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { build } from "./build.ts";
import { REPOSITORY } from "./repository.ts";
import "../runtime/register.ts";

/** The default export of a *.bench.ts file. Each ratio compares two measurements of the same run. */
type Benchmark = () => Promise<{ name: string; ratio: number; detail: string }[]>;

const files = globSync(["src/**/*.bench.ts", "tests/**/*.bench.ts"], { cwd: REPOSITORY }).sort();
const selection = process.argv.slice(2);

// Measure the build that users get.
await build({ production: true });
for (const file of files) {
  if (selection.length > 0 && !selection.some((part) => file.includes(part))) continue;
  const { default: measure }: { default: Benchmark } = await import(
    pathToFileURL(path.join(REPOSITORY, file)).href
  );
  for (const { name, ratio, detail } of await measure()) {
    console.log(`${ratio.toFixed(2).padStart(7)} ×  ${name}\n${" ".repeat(11)}${detail}`);
  }
}

/*
 * Measures what the bridge script costs a hosted page, once as a delay before the page's first
 * script and once as time per call. A small Electron application is bundled into a temporary
 * folder and times both from its own page. The results are ratios against a baseline taken in the
 * same run, with the milliseconds as detail.
 */
import { mkdtempDisposable, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { BUILT_APPLICATION } from "../scripts/build.ts";
import { FOREIGN_HOST } from "../service/pages/playground/addresses.ts";
import { startService } from "../service/service.ts";
import { startApplication } from "./support/application.ts";
import { measureMedians } from "./support/medians.ts";

/**
 * Both counts are odd, so the median is a value that was really measured.
 */
const LOADS = 21;
const BATCHES = 101;
/**
 * One sample is the mean of this many calls, made one after another.
 */
const CALLS_PER_BATCH = 20;

const NOTIFICATION = {
  title: "Ana in Design",
  body: "The new icons are in the shared folder; have a look before lunch?",
  canReply: true,
  actions: [{ title: "Mark as read" }],
  tag: "message-8841",
  silent: false,
};

/**
 * Bundles the main script for Node.js and the page's bridge separately, and leaves `electron` to
 * be required at run time. The empty script shows what having any preload costs, apart from what
 * is in it.
 */
async function buildFixture(outdir: string): Promise<void> {
  const absWorkingDir = fileURLToPath(new URL("fixtures/bridgeCosts", import.meta.url));
  const options = { absWorkingDir, outdir, bundle: true, format: "cjs" as const, external: ["electron"] };
  await build({ ...options, entryPoints: { index: "bridgeCosts.ts" }, platform: "node" });
  await build({ ...options, entryPoints: { calls: "calls.bridge.ts" } });
  await writeFile(join(outdir, "package.json"), JSON.stringify({ name: "bridge-costs", main: "index.js" }));
  await writeFile(join(outdir, "empty.js"), "");
}

export default async function benchmarkBridge() {
  // Releases in reverse order: the application ends first, then the service it talks to, then the
  // folder it was started from.
  await using cleanUp = new AsyncDisposableStack();
  const { path: appPath } = cleanUp.use(await mkdtempDisposable(join(tmpdir(), "zorbel-bench-")));
  await buildFixture(appPath);
  const { network, stop, injectFault } = await startService();
  cleanUp.defer(stop);
  // The page does nothing but note the time of its first script, and the injected answer keeps its
  // content the same for all loads.
  const body = "<script>firstScriptAt = performance.now()</script>";
  injectFault({ host: FOREIGN_HOST }, { kind: "respond", status: 200, body });
  const application = cleanUp.use(await startApplication({ network, appPath }));
  const page = await application.page("Bridge costs");

  // Each load gets a new view, as a new tab does, so that nothing is compiled yet.
  const load = (preload?: string) => () =>
    page.evaluate<number>(`calls.timeFirstScript("https://${FOREIGN_HOST}/", ${JSON.stringify(preload)})`);
  // The order of results follows the order of loads: the real bridge, an empty one, and no preload
  // at all.
  const [bridged, empty, bare] = await measureMedians(LOADS, [
    load(join(BUILT_APPLICATION, "app", "workspace.bridge.js")),
    load(join(appPath, "empty.js")),
    load(),
  ]);

  const call = (name: string) => () =>
    page.evaluate<number>(`(async () => {
      const start = performance.now();
      for (let count = 0; count < ${CALLS_PER_BATCH}; count += 1) {
        await calls.${name}(${JSON.stringify(NOTIFICATION)});
      }
      return (performance.now() - start) / ${CALLS_PER_BATCH};
    })()`);
  const [validated, raw] = await measureMedians(BATCHES, [call("validated"), call("raw")]);

  const more = (other: number) => `${(bridged - other).toFixed(1)} ms more than`;
  // A ratio of 1.2 means that the measured way takes a fifth longer than its baseline.
  return [
    {
      name: "bridge: from a hosted page's response to its first script, against no bridge",
      ratio: bridged / bare,
      detail: `${bridged.toFixed(1)} ms, ${more(bare)} without, ${more(empty)} with an empty bridge script`,
    },
    {
      name: "bridge: a page's round trip, validated on both sides, against a raw one",
      ratio: validated / raw,
      detail: `${validated.toFixed(3)} ms, ${raw.toFixed(3)} ms raw`,
    },
  ];
}

/*
 * Compares the application's resident memory with 20 workspaces and with 3, after each was visited
 * once and only the selected one still has a page. For each count, measure takes a snapshot of the
 * running processes, drives the application, and sums up the processes that are new since then.
 * Both measurements use one service and run one after the other, so neither application is counted
 * with the other. The ratio covers the main process and the pages, while the browsers only appear
 * in the text.
 */
import { execFileSync } from "node:child_process";
import { type Service, startService } from "../service/service.ts";
import { MS_PER_MINUTE, sleep } from "../src/lang/time.shared.ts";
import { startApplication } from "./support/application.ts";
import { takeOverClock } from "./support/pageClock.ts";
import { createSignedInProfile } from "./support/signedIn.ts";
import { listWorkspaces } from "./support/workspaces/manyWorkspaces.ts";

/** The root page, the selected workspace's home page, and nothing else. */
const PAGE_COUNT = 2;
/** The stand-in closes the browser of a partition ten seconds after its last page. Electron has only one. */
const IDLE_BROWSERS_CLOSE_WITHIN_MS = 60_000;
const SETTLE_MS = 3000;

interface Process {
  readonly kind: "main" | "page" | "browser";
  readonly kilobytes: number;
}

/**
 * The check for a renderer must come first, because its command also contains "--type=" and would
 * otherwise count as a browser.
 */
function classify(command: string): Process["kind"] {
  if (command.includes("--type=renderer")) return "page";
  return command.includes("--user-data-dir=") || command.includes("--type=") ? "browser" : "main";
}

/** Returns the resident memory of all descendants of this process, by process id. */
function readProcesses(): Map<number, Process> {
  // With -ww, ps does not cut long commands, whose later flags classify needs. The equals signs
  // leave out the header.
  const table = execFileSync("ps", ["-A", "-ww", "-o", "pid=,ppid=,rss=,args="], { encoding: "utf8" });
  const rows = table.split("\n").flatMap((line) => {
    // A line that does not match, such as the empty one after the last line break, leaves command
    // undefined and is dropped.
    const [, id, parent, size, command] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(.*)/.exec(line) ?? [];
    return command === undefined
      ? []
      : [{ id: Number(id), parent: Number(parent), size: Number(size), command }];
  });
  const processes = new Map<number, Process>();
  const parents = [process.pid];
  // The list grows while it is walked, which reaches descendants at any depth. If process 10
  // started 11, and 11 started 12, it goes from [10] to [10, 11] to [10, 11, 12].
  for (const parent of parents) {
    for (const { id, size, command } of rows.filter((row) => row.parent === parent)) {
      parents.push(id);
      // The ps process is itself a child of this one, and must not be counted.
      if (!command.startsWith("ps ")) processes.set(id, { kind: classify(command), kilobytes: size });
    }
  }
  return processes;
}

/** Measures memory after every workspace was visited once and left for longer than its page is kept. */
async function measure(count: number, service: Service) {
  const profile = await createSignedInProfile(service, listWorkspaces(count));
  // Taken before the application starts, so that processes which already run are left out of its
  // memory.
  const before = readProcesses();
  await using application = await startApplication(profile);
  await application.waitForOutput(/initialization completed/);
  const window = await application.page("index.html");
  const advanceTimers = await takeOverClock(window);
  const select = async (position: number) => {
    await window.click(`.side-bar li:nth-child(${position}) button`);
    // Positions count from one, as nth-child does, so position 2 is the entry at index 1.
    const { url } = listWorkspaces(count)[position - 1]!;
    await application.shownPage((page) => page.url.startsWith(url) && !page.loading);
  };
  // Begins at 2 and returns to 1, so that the first workspace ends up selected and every other one
  // has been left.
  for (let position = 2; position <= count; position += 1) await select(position);
  await select(1);
  // Each attempt moves the window's timers another ten minutes ahead, until only two pages are
  // left.
  await application.waitFor("only the selected workspace to have a page", async () => {
    await advanceTimers(10 * MS_PER_MINUTE);
    return (await application.automation.pages.list()).length === PAGE_COUNT;
  });

  const listOwn = () => [...readProcesses()].filter(([id]) => !before.has(id)).map(([, process]) => process);
  // A page can be gone from the list above while its process still runs, so this counts the
  // processes themselves.
  await application.waitFor(
    "the idle browsers to close",
    () => listOwn().filter(({ kind }) => kind === "page").length <= PAGE_COUNT,
    { within: IDLE_BROWSERS_CLOSE_WITHIN_MS },
  );
  await sleep(SETTLE_MS);
  const own = listOwn();
  // Adds up the kilobytes before it rounds to megabytes, so that rounding errors do not add up
  // over many processes.
  const sum = (...kinds: Process["kind"][]) =>
    Math.round(
      own.filter(({ kind }) => kinds.includes(kind)).reduce((total, { kilobytes }) => total + kilobytes, 0) /
        1024,
    );
  const [main, pages, browsers] = [sum("main"), sum("page"), sum("browser")];
  return {
    megabytes: main + pages,
    text: `${main} MB main and ${pages} MB pages with ${count} (the stand-in's browsers: ${browsers} MB)`,
  };
}

export default async function benchmarkMemory() {
  const service = await startService();
  try {
    const few = await measure(3, service);
    const many = await measure(20, service);
    return [
      {
        name: "memory: 20 workspaces vs. 3, each visited once, all idle except the selected one",
        ratio: many.megabytes / few.megabytes,
        detail: `${many.text}, ${few.text}`,
      },
    ];
  } finally {
    await service.stop();
  }
}

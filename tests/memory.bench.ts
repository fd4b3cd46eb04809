import { execFileSync } from "node:child_process";
import { type Service, startService } from "../service/service.ts";
import { MS_PER_MINUTE, sleep } from "../src/lang/time.shared.ts";
import type { Server } from "../src/servers/server.shared.ts";
import { startApplication } from "./support/application.ts";
import { listWorkspaces } from "./support/manyWorkspaces.ts";
import { takeOverClock } from "./support/pageClock.ts";
import { createSignedInProfile } from "./support/signedIn.ts";

const TABS = ["inbox", "chats", "documents"];
/** Time for the renderer processes of closed pages to exit. */
const SETTLE_MS = 3000;

function createWorkspaces(count: number): Server[] {
  return listWorkspaces(count).map((server) => ({
    ...server,
    tabs: TABS.map((path) => ({ id: path, url: server.url + path })),
  }));
}

/** Returns the resident memory of all descendants of this process, in kilobytes by process id. */
function readResidentMemory(): Map<number, number> {
  const table = execFileSync("ps", ["-A", "-o", "pid=,ppid=,rss=,comm="], { encoding: "utf8" });
  const rows = table.split("\n").map((line) => line.trim().split(/\s+/));
  const memory = new Map([[process.pid, 0]]);
  for (const parent of memory.keys()) {
    for (const [id, parentId, size, command] of rows) {
      if (Number(parentId) === parent && command !== "ps") memory.set(Number(id), Number(size));
    }
  }
  return memory;
}

/**
 * Measures memory after hovering over every workspace, visiting the first one's tabs and letting them idle.
 */
async function measure(count: number, service: Service) {
  const profile = await createSignedInProfile(service, createWorkspaces(count));
  const before = readResidentMemory();
  await using application = await startApplication(profile);
  await application.waitForOutput(/initialization completed/);
  const window = await application.page("index.html");
  const advanceTimers = await takeOverClock(window);
  for (let position = 1; position <= count; position += 1)
    await window.hover(`.side-bar li:nth-child(${position}) button`);
  for (const [index, path] of TABS.entries()) {
    await window.click(`.tab:nth-child(${index + 1}) .tab-title`);
    await application.page(({ url, loading }) => url.endsWith(path) && !loading);
  }
  await advanceTimers(5 * MS_PER_MINUTE);
  const countPages = async () => (await application.automation.pages.list()).length;
  await application.waitFor(
    "only the root page, one home view and one tab to remain",
    async () => (await countPages()) === 3,
  );
  await sleep(SETTLE_MS);

  const sizes = [...readResidentMemory()].filter(([id]) => !before.has(id)).map(([, size]) => size);
  const megabytes = Math.round(sizes.reduce((sum, size) => sum + size) / 1024);
  return { megabytes, text: `${megabytes} MB in ${sizes.length} processes with ${count} workspaces` };
}

export default async function benchmarkMemory() {
  const service = await startService();
  try {
    const few = await measure(3, service);
    const many = await measure(20, service);
    return [
      {
        name: "memory: 20 workspaces vs. 3, all idle except the selected one",
        ratio: many.megabytes / few.megabytes,
        detail: `${many.text}, ${few.text}`,
      },
    ];
  } finally {
    await service.stop();
  }
}

import { fileURLToPath } from "node:url";
import { startService } from "../service/service.ts";
import { type StartOptions, startApplication } from "./application.ts";

const ROUNDS = 5;
const emptyWindow = fileURLToPath(new URL("emptyWindow", import.meta.url));

async function timeToFirstWindow(options: StartOptions): Promise<number> {
  const start = performance.now();
  await using application = await startApplication(options);
  await new Promise<void>((resolve, reject) => {
    const showDesktop = ({ windows }: { windows: readonly unknown[] }) => {
      if (windows.length > 0) resolve();
    };
    application.hand.screen.watch({ showDesktop, showPicture: () => {} }).catch(reject);
  });
  return performance.now() - start;
}

/** In turns, so that a busy machine slows both or neither; the best of each. */
export default async function benchmarkStart() {
  const service = await startService();
  let [zorbel, empty] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round += 1) {
    empty = Math.min(empty, await timeToFirstWindow({ appPath: emptyWindow }));
    zorbel = Math.min(zorbel, await timeToFirstWindow({ network: service.network }));
  }
  await service.stop();
  return [
    {
      name: "start: Zorbel's first window against an empty window",
      ratio: zorbel / empty,
      detail: `${Math.round(zorbel)} ms from the start of the process, ${Math.round(empty)} ms for the empty window`,
    },
  ];
}

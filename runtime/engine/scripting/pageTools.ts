/*
 * Runs a tool function inside a frame by building an expression from the tool script, the
 * function's name and its parameters as JSON. The isolated world and the tools in it are created
 * on first use and found again by later calls.
 */
import type { Page } from "../pages/chromiumPage.ts";
import { WebFrameMain } from "../pages/webFrameMain.ts";
import type { PageTools } from "./pageTools.shared.ts";
import { loadToolScript } from "./worldScripts.ts";

const WORLD_NAME = "Stand-in tools";

/** Calls one of the `PageTools` in an isolated world. Resolves to undefined if the document is gone. */
export async function callPageTool<Name extends keyof PageTools>(
  { devtools, frames }: Page,
  frame: WebFrameMain,
  name: Name,
  ...parameters: Parameters<PageTools[Name]>
): Promise<ReturnType<PageTools[Name]> | undefined> {
  const script = await loadToolScript();
  const frameId = WebFrameMain.documentOf(frame)?.frameId;
  if (frameId === undefined) return undefined;
  // `??=` runs the script once per context. The parameters are spread from JSON, as in
  // `.search(...["a",true])`.
  const expression = `(globalThis.tools ??= (() => { ${script}; return world.tools })())
    .${name}(...${JSON.stringify(parameters)})`;
  const evaluate = async () => {
    const contextId =
      frames.contextOf(frame, "other", WORLD_NAME) ??
      (await devtools.send("Page.createIsolatedWorld", { frameId, worldName: WORLD_NAME }))
        .executionContextId;
    return devtools.send("Runtime.evaluate", { expression, contextId, returnByValue: true });
  };
  // A command that fails counts as a vanished document, while an exception inside the tool is
  // thrown on.
  const answer = await evaluate().catch(() => undefined);
  if (answer?.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
  return answer?.result.value;
}

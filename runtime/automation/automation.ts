import { setOnline } from "../engine/netState.ts";
import { readPreconnects } from "../engine/session.ts";
import type { RuntimeSettings } from "../settings.ts";
import { controls } from "../shell/controls.ts";
import { getName } from "../shell/paths.ts";
import { pages } from "./pages.ts";
import { announceAddress } from "./runningApplications.ts";
import { createScreen } from "./screenSession.ts";
import { serveAutomation } from "./server.ts";

/** Everything that a person or the operating system can do to the application, until that visitor is gone. */
function offer(gone: AbortSignal) {
  return { ...controls, pages, network: { setOnline, readPreconnects }, screen: createScreen(gone) };
}

export type Automation = ReturnType<typeof offer>;

/** Serves the hand and the screen page from this process, and says where. */
export async function startAutomation({ screen }: RuntimeSettings): Promise<void> {
  if (screen) announceAddress(await serveAutomation(offer), getName());
}

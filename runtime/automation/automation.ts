import { audioControls } from "../engine/media/audioDevices.ts";
import { setOnline } from "../engine/network/netState.ts";
import { spellingControls } from "../engine/pages/spelling.ts";
import { readPreconnects } from "../engine/session/session.ts";
import type { RuntimeSettings } from "../settings.ts";
import { getName } from "../shell/application/paths.ts";
import { controls } from "../shell/controls.ts";
import { pages, setDefaultOutput } from "./pages.ts";
import { announceAddress } from "./runningApplications.ts";
import { createScreen } from "./screenSession.ts";
import { serveAutomation } from "./server.ts";

/**
 * Creates the automation API for one client: everything that a user or the OS can do to the application.
 * `disconnected` aborts when the client disconnects.
 */
function createAutomation(disconnected: AbortSignal) {
  return {
    ...controls,
    audio: { ...audioControls, setDefaultOutput },
    pages,
    spelling: spellingControls,
    network: { setOnline, readPreconnects },
    screen: createScreen(disconnected),
  };
}

export type Automation = ReturnType<typeof createAutomation>;

/** Serves the automation API and the screen page from this process, and announces their URL. */
export async function startAutomation(settings: RuntimeSettings): Promise<void> {
  if (!settings.screen) return;
  // `app.relaunch()` passes the settings on.
  settings.address = await serveAutomation(createAutomation, settings.address);
  announceAddress(settings.address, getName());
}

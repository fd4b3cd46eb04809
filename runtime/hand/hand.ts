import type { RuntimeSettings } from "../settings.ts";
import { getName } from "../shell/paths.ts";
import { quit } from "../shell/quit.ts";
import { announceAddress } from "./address.ts";
import { pages } from "./pages.ts";
import { createScreen } from "./screen.ts";
import { serveHand, type Visitor } from "./server.ts";

/** Everything that a person or the operating system can do to the application from outside. */
function offer({ gone }: Visitor) {
  return { quit, pages, screen: createScreen(gone) };
}

export type Hand = ReturnType<typeof offer>;

/** Starts to serve the hand and the screen page, and says where. */
export async function startHand({ screen }: RuntimeSettings): Promise<void> {
  if (screen) announceAddress(await serveHand(offer), getName());
}

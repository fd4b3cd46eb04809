import { dismissUnseenDialogs } from "./pageDialogs.bridge.ts";

/* Entry point of the bridge script for pages of the web that get no API, such as popups. */

dismissUnseenDialogs();

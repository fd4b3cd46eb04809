/*
 * Starts the splash as soon as the script loads and offers the main process one function to end
 * it. The URL fragment supplies the version and the bar height, and either may be absent.
 */
import { launchSplash } from "../../i18n/en/launchSplash.shared.ts";
import { sleep } from "../../lang/time.shared.ts";
import { ZORBEL_SPLASH_FADE_MS } from "../../rootWindow/launchSplash/launchSplashTimes.shared.ts";
import { startAnimation } from "./animation.ts";
import { readSplashFragment } from "./fragment.ts";
import "./launchSplash.css";

const root = document.documentElement;
const canvas = document.querySelector<HTMLCanvasElement>("#zorbel-launch-splash")!;
const { version, chromeBarHeight } = readSplashFragment(location.hash);

if (chromeBarHeight) root.style.setProperty("--chrome-bar-height", `${chromeBarHeight}px`);
canvas.ariaLabel = version
  ? launchSplash.loadingVersion.replace("{{version}}", version)
  : launchSplash.loading;
const animation = startAnimation(canvas, version && `v${version}`);

/**
 * The order matters: the liquid settles first, then the fade gets its time, and only then does
 * drawing stop.
 */
async function fadeOut(): Promise<void> {
  await animation.settle();
  root.dataset.hidden = "true";
  await sleep(ZORBEL_SPLASH_FADE_MS);
  animation.stop();
}

/**
 * Keeps the first call's promise, so repeated calls to `hide` wait for the same fade instead of
 * starting another.
 */
let hidden: Promise<void> | undefined;

// The main process calls `hide` and removes the splash view once it resolves.
Object.assign(globalThis, { zorbelLaunchSplash: { hide: () => (hidden ??= fadeOut()) } });

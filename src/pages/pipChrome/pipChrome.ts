import type { PipChromeOptions } from "../../calls/pictureInPicture/pipProtocol.shared.ts";
import { installPipWindowChrome } from "./installPipWindowChrome.ts";
import "./pipChrome.css";

/** Prepended to this script by `injectPipWindowChrome`. */
declare const PIP_CHROME: PipChromeOptions;

const PIP_CHROME_INSTALL_RETRY_MS = 50;
const PIP_CHROME_INSTALL_ATTEMPTS = 40;

/** The document may not have a body yet. */
function install(attemptsLeft: number): void {
  if (installPipWindowChrome(PIP_CHROME) || attemptsLeft === 1) return;
  setTimeout(() => install(attemptsLeft - 1), PIP_CHROME_INSTALL_RETRY_MS);
}

install(PIP_CHROME_INSTALL_ATTEMPTS);

/*
 * Installs the patches of page globals, then joins the bridge world and answers its calls.
 * Messages go to the crossing first, and those it does not answer either expose an API on the
 * global object or execute code. Arguments are unpacked on the way in and results packed on the
 * way out. An error thrown while answering is sent back by `joinWorlds` and thrown again at the
 * caller.
 */
import { guardBlobNavigation } from "./blobNavigation.ts";
import { trackConsumedInput } from "./consumedInput.ts";
import { createCrossing, type Packed } from "./crossing.ts";
import { provideDisplayMedia } from "./displayCapture.ts";
import { followVisibility, pauseAnimationFrames } from "./documentVisibility.ts";
import { evaluate } from "./evaluate.ts";
import { guardExternalNavigation } from "./externalNavigation.ts";
import { joinWorlds } from "./joinWorlds.ts";
import { guardNewWindows } from "./newWindows.ts";
import { fetchFromOwnSchemes } from "./ownSchemes.ts";
import { guardPermissions } from "./permissionGuards.ts";
import { reportOnPage } from "./reportSender.ts";
import { guardSockets } from "./sockets.ts";
import { simulateSoundDevices } from "./soundDevices.ts";
import { settings } from "./worldSettings.ts";

/** Entry point of the stand-in's code in the main world. Runs before the page's first script. */

export type BridgeMessage =
  { type: "expose"; key: string; api: Packed } | { type: "execute"; code: string; parameters: Packed[] };

followVisibility();
pauseAnimationFrames();
trackConsumedInput();
guardNewWindows();
guardBlobNavigation();
simulateSoundDevices();
guardPermissions();
provideDisplayMedia();
fetchFromOwnSchemes();
guardSockets();
guardExternalNavigation();
reportOnPage();

/**
 * Passed as a function because `bridge` is declared below; reading it before `joinWorlds` returns
 * would throw.
 */
const crossing = createCrossing(() => bridge);

const bridge = joinWorlds(
  { greeting: settings.greeting, own: "page", other: "bridge" },
  (message) => crossing.answer(message) ?? answerBridge(message as BridgeMessage),
);

function answerBridge(message: BridgeMessage): Packed {
  if (message.type === "expose") {
    expose(message.key, crossing.unpack(message.api));
    return crossing.pack(undefined);
  }
  // The code must be an expression that yields a function, such as `(a, b) => a + b`, which is
  // then called with the unpacked parameters.
  const callable = evaluate(message.code) as (...parameters: unknown[]) => unknown;
  return crossing.pack(callable(...message.parameters.map(crossing.unpack)));
}

function expose(key: string, api: unknown): void {
  // `in` also finds inherited names, so a key such as "toString" is refused too.
  if (key in globalThis) {
    throw new Error("Cannot bind an API on top of an existing property on the window object");
  }
  Object.defineProperty(globalThis, key, {
    value: freeze(api),
    enumerable: true,
    writable: false,
    configurable: false,
  });
}

function freeze<T>(value: T): T {
  // Functions are returned as they are. Views on binary data are skipped because `Object.freeze`
  // throws on a typed array that has elements.
  if (typeof value !== "object" || value === null || ArrayBuffer.isView(value)) return value;
  for (const member of Object.values(value)) freeze(member);
  return Object.freeze(value);
}

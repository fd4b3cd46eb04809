/*
 * Runs the request handler against a fake page, a single mocked source and a picker that answers
 * at once, then checks the streams passed to the callback and the message boxes shown. The mocks
 * read the switches in `World` whenever they are called, so a test can change them before a
 * request or in the middle of one. A refusal shows up as `null`. The handler does not wait for its
 * notices, so tests let the event loop turn before they look at them.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import {
  type DesktopCapturerSource,
  type DisplayMediaRequestHandlerHandlerRequest,
  desktopCapturer,
  powerMonitor,
  type Streams,
  type WebFrameMain,
  webContents,
} from "electron";
import { answerMessageBoxes, TestPage } from "../../testing/testPages.ts";
import { CaptureOutcomes } from "./captureOutcomes.ts";
import { CaptureSources } from "./captureSources.ts";
import { DisplayMediaRequests } from "./displayMediaRequests.ts";

/**
 * The one source that an enumeration finds here. A selection with another id therefore stands for
 * a window that has closed.
 */
const SCREEN = { id: "screen:0:0", name: "Screen 1", display_id: "" } as DesktopCapturerSource;

interface World {
  readonly page: TestPage;
  readonly outcomes: CaptureOutcomes;
  readonly requests: DisplayMediaRequests;
  readonly notices: ReturnType<typeof answerMessageBoxes>;
  /** The options that the picker was opened with. */
  readonly pickers: unknown[];
  /** Called when the picker opens, before the user answers. */
  onPicker: () => void;
  /**
   * Null stands for a picker that was closed without a choice.
   */
  selection: { sourceId: string; includeSystemAudio: boolean } | null;
  /**
   * Answers both the check for eligibility and the final activation of the grant.
   */
  canGrant: boolean;
  /**
   * Chooses between the two notices once `canGrant` is false.
   */
  isHeldByPage: boolean;
  /**
   * Makes `isTaken` false, which keeps a refusal silent.
   */
  isQuitting: boolean;
  isLocked: boolean;
  /**
   * Resolves to what the handler passed to its callback. The given fields replace those of a
   * request that would otherwise be granted.
   */
  ask(request?: Partial<DisplayMediaRequestHandlerHandlerRequest>): Promise<Streams | null>;
}

function setUp(t: TestContext): World {
  const page = new TestPage(t).show();
  // The handler compares the frame's origin with that of the request, so both are taken from the
  // page's URL.
  const frame = Object.assign(page.mainFrame, { origin: new URL(page.url).origin, url: page.url });
  t.mock.method(webContents, "fromFrame", () => page.contents);
  t.mock.method(desktopCapturer, "getSources", async () => [SCREEN]);
  // `world` is declared further down, which works because this function reads it only when called.
  t.mock.method(powerMonitor, "getSystemIdleState", () => (world.isLocked ? "locked" : "active"));
  const outcomes = new CaptureOutcomes();
  const grants = {
    canGrantScreenSharingForFrame: () => world.canGrant,
    // Has to be a getter: a plain property would read `world` before it is initialised, and would
    // not follow later changes.
    get isTaken() {
      return !world.isQuitting;
    },
    isScreenSharingHeldBy: () => world.isHeldByPage,
    activateScreenSharingOverlayForGrantedFrame: () => world.canGrant,
    withdrawSource: t.mock.fn(),
  };
  const world: World = {
    page,
    outcomes,
    requests: new DisplayMediaRequests({
      grants: grants as never,
      sources: new CaptureSources(),
      picker: {
        // The selection is read after `onPicker` has run, so that callback can still change the
        // answer.
        async pick(defaults) {
          world.pickers.push(defaults);
          world.onPicker();
          return world.selection;
        },
        // Does nothing, so when the page navigates during the pick, the refusal has to come from
        // the check that follows it.
        cancel() {},
      },
      outcomes,
      captureScreenSharingStopAction: () => () => {},
    }),
    notices: answerMessageBoxes(t, () => 0),
    pickers: [],
    onPicker() {},
    selection: { sourceId: SCREEN.id, includeSystemAudio: true },
    canGrant: true,
    isHeldByPage: false,
    isQuitting: false,
    isLocked: false,
    // Uses `world` and not `this`, so tests can destructure it.
    async ask(request) {
      const answer = t.mock.fn((_streams: Streams) => {});
      await world.requests.handleDisplayMediaRequest(
        {
          frame: frame as unknown as WebFrameMain,
          securityOrigin: `${frame.origin}/`,
          userGesture: true,
          audioRequested: true,
          videoRequested: true,
          ...request,
        },
        answer,
      );
      // A refusal must reach the callback too, and no request may be answered twice.
      assert.equal(answer.mock.callCount(), 1);
      return answer.mock.calls[0]!.arguments[0];
    },
  };
  return world;
}

test("gives the page what the user has picked, with sound where the OS can capture it", async (t) => {
  const world = setUp(t);
  const platform = t.mock.property(process, "platform", "linux");
  assert.deepEqual(await world.ask(), { video: SCREEN });
  platform.mock.mockImplementation("win32");
  assert.deepEqual(await world.ask(), { video: SCREEN, audio: "loopback" });
  assert.deepEqual(await world.ask({ audioRequested: false }), { video: SCREEN });
  // The page itself asked for no sound in the last request, so the user has declined nothing.
  assert.equal(world.outcomes.consumeSystemAudioDeclined(world.page.contents), false);
  world.selection = { sourceId: SCREEN.id, includeSystemAudio: false };
  assert.deepEqual(await world.ask(), { video: SCREEN });
  assert.equal(world.outcomes.consumeSystemAudioDeclined(world.page.contents), true);
  // Reading the mark clears it, so the second read gives false.
  assert.equal(world.outcomes.consumeSystemAudioDeclined(world.page.contents), false);
});

// The first request uses up the preference, so the second one falls back to a screen without
// sound.
test("opens the picker as the page prefers, but only once", async (t) => {
  const { page, requests, pickers, ask } = setUp(t);
  requests.setPickerDefaults(page.contents, { kind: "window", includeSystemAudio: true });
  await ask();
  await ask();
  assert.deepEqual(pickers, [
    { kind: "window", includeSystemAudio: true },
    { kind: "screen", includeSystemAudio: false },
  ]);
});

/** Returns a change of the request, or changes the world that it arrives in. */
type Change = (world: World) => object;

/**
 * Undefined means that the page is refused without a notice. The first three changes return fields
 * that replace those of the request; the others alter the world through `change`, which returns no
 * fields.
 */
const REFUSALS: Record<string, [notice: string | undefined, change: Change]> = {
  "without a user gesture": [undefined, () => ({ userGesture: false })],
  "from a subframe": [undefined, () => ({ frame: { processId: 1, frameToken: "child" } })],
  "from another origin": [undefined, () => ({ securityOrigin: "https://elsewhere.example/" })],
  "while another page shares": [
    "Another Zorbel workspace is already sharing your screen.",
    (world) => change(world, { canGrant: false }),
  ],
  "while its last share is stopping": [
    "This workspace is still stopping its last screen share.",
    (world) => change(world, { canGrant: false, isHeldByPage: true }),
  ],
  "once a quit has begun": [undefined, (world) => change(world, { canGrant: false, isQuitting: true })],
  "if the user picks nothing": [undefined, (world) => change(world, { selection: null })],
  "if the picked window has closed": [
    "The window or screen you picked is no longer available.",
    (world) => change(world, { selection: { sourceId: "window:9:0", includeSystemAudio: false } }),
  ],
  "if the screen is locked after the pick": [
    undefined,
    (world) => change(world, { onPicker: () => change(world, { isLocked: true }) }),
  ],
  "if the page navigates while the picker is open": [
    undefined,
    (world) => change(world, { onPicker: () => world.page.navigate() }),
  ],
};

test("explains a running share once, however often a page asks", async (t) => {
  const world = setUp(t);
  world.canGrant = false;
  // Both requests are refused while the first notice is still open, so the second adds none.
  await Promise.all([world.ask(), world.ask()]);
  assert.equal(world.notices.length, 1);
  // Lets the first notice finish, after which a new request may show another.
  await settle();
  await world.ask();
  assert.equal(world.notices.length, 2);
});

/**
 * The empty result lets a change of the world serve as a `Change` that leaves the request as it
 * is.
 */
function change(world: World, changes: Partial<World>): object {
  Object.assign(world, changes);
  return {};
}

for (const [name, [notice, arrange]] of Object.entries(REFUSALS)) {
  test(`refuses a capture ${name}`, async (t) => {
    const world = setUp(t);
    // `arrange` runs before `ask` does, so the world is already changed when the request arrives.
    assert.equal(await world.ask(arrange(world)), null);
    await settle();
    assert.deepEqual(
      world.notices.map(({ message }) => message),
      notice ? [notice] : [],
    );
  });
}

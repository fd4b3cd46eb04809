import { EventEmitter } from "node:events";
import type { TestContext } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { BaseWindow, type Session, session, type WebContents } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import type { CaptureCallbacks } from "../../external-meeting/capture/audioCaptureWindow.ts";
import type { DetectedMeeting } from "../../external-meeting/detection/detectedMeeting.ts";
import type { MicrophoneUsers } from "../../external-meeting/detection/microphoneUsers.ts";
import type { NativeCardState, NativeCardView } from "../../notifications/cards/nativeCardProtocol.shared.ts";
import type { NativeCardOutcome } from "../../notifications/cards/nativeCards.ts";
import { createWorkspaceRecords, showAccount } from "../accounts/testWorkspaces.ts";
import { createAccessToken, ISSUED_AT } from "../accounts/tokenFixtures.ts";
import { freshModules } from "../freshModules.ts";
import type { FakeWebContents } from "../testElectron.ts";
import { createTestFetch, type SentRequest } from "../testFetch.ts";

/* An orchestrator on a mock clock. The service, the capture page and the OS are simulated. */

const CLOCK_STEP_MS = 1000;
const ADA = { userId: 42, userHash: "ada" };
const MINUTES = 60;

export const ZOOM: DetectedMeeting = {
  platform: "Zoom",
  processName: "Zoom",
  processIdentity: { pid: 7, name: "Zoom" },
};

/** Returns an access token of Ada that is good for this long. */
export const createToken = (validForMinutes = 12 * 60, id = 0) =>
  createAccessToken([ADA], {
    sub: String(ADA.userId),
    exp: Math.round(Date.now() / 1000) + validForMinutes * MINUTES,
    id,
  });

const createWorkspace = (label: string, id: number) =>
  createWorkspaceRecords({ label, workspaceId: id, workspaceUserId: id }, ADA.userHash);

function simulateSystem(t: TestContext, platform: NodeJS.Platform, version: string): void {
  const before = process.platform;
  Object.defineProperty(process, "platform", { value: platform });
  t.mock.method(process, "getSystemVersion", () => version);
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval", "Date"], now: ISSUED_AT * 1000 });
  t.mock.method(performance, "now", Date.now);
  for (const level of ["log", "warn", "error"] as const) t.mock.method(console, level, () => {});
  t.after(() => {
    Object.defineProperty(process, "platform", { value: before });
    controls.power.setIdleState("active");
    for (const medium of ["microphone", "screen"] as const) {
      controls.preferences.setMediaAccess(medium, "granted");
    }
    for (const { id } of controls.messageBoxes.list()) controls.messageBoxes.answer(id, {});
  });
}

/** Answers the requests for a meeting. Set `refuse` to answer some of them otherwise. */
function createService(events: string[]) {
  const service = {
    refuse: (_request: string): Response | Promise<Response> | undefined => undefined,
    meetingStatus: "SCHEDULED",
    createdMeetings: 0,
    calendar: [] as object[],
  };
  const { fetchImpl } = createTestFetch(async ({ url, init }: SentRequest) => {
    const path = new URL(url).pathname.replace("/api/v1/meeting/", "");
    if (path.endsWith("/calendar")) return Response.json({ data: { result: service.calendar } });
    const request = `${init.method ?? "GET"} ${path}`;
    events.push(request);
    const refusal = await service.refuse(request);
    if (refusal) return refusal;
    return Response.json({ success: true, data: answer(path) });
  });
  function answer(path: string): object {
    if (path === "external-transcription") {
      service.createdMeetings += 1;
      return { meeting_hash: `new${service.createdMeetings}`, meeting_id: service.createdMeetings };
    }
    if (path.endsWith("/detail")) return { meeting: { status: service.meetingStatus } };
    return path.endsWith("/start") ? { did_start: true } : {};
  }
  return { service, fetchImpl };
}

/** Stands in for `AudioCaptureWindow`. Set `answer` to fail or delay a call. */
function createCapture(events: string[]) {
  const capture = {
    answer: (_call: string): unknown => undefined,
    callbacks: undefined as CaptureCallbacks | undefined,
    config: undefined as object | undefined,
    expireToken: () => {},
  };
  const call = async (name: string) => {
    events.push(`capture ${name}`);
    await capture.answer(name);
  };
  const api = {
    async prepare() {
      await call("prepare");
      return { label: "Desk microphone", fallback: null };
    },
    start(config: object, callbacks: CaptureCallbacks) {
      Object.assign(capture, { config, callbacks });
      return call("start");
    },
    stop: (limit?: number) => call(limit ? `stop within ${limit / 1000} s` : "stop"),
    setPaused: (isPaused: boolean) => call(isPaused ? "pause" : "resume"),
    reauthenticate: (token: string) => call(`token ${JSON.parse(atob(token.split(".")[1]!)).id}`),
  };
  return { capture, api };
}

/** Says which applications use the microphone, as the OS would. */
class TestMicrophoneUsers implements MicrophoneUsers {
  /** Undefined if the OS does not tell. */
  names: readonly string[] | undefined = [];
  readonly isNativeOwnershipDetectionUnsupported = false;
  readonly nativeHelperRetryAfter = 0;
  #onChange = () => {};

  use(...names: string[]): void {
    this.names = names;
    this.#onChange();
  }

  resetNativeHelperBackoff(): void {}
  dispose(): void {}

  async detectActiveInputProcesses() {
    return this.names?.map((name, index) => ({ pid: index + 1, name }));
  }

  watch(onChange: () => void) {
    this.#onChange = onChange;
    return { isReady: () => false, stop: () => {} };
  }
}

export async function startTestTranscriber(
  t: TestContext,
  platform: NodeJS.Platform = "darwin",
  systemVersion = "15.1",
) {
  simulateSystem(t, platform, systemVersion);
  const events: string[] = [];
  const { service, fetchImpl } = createService(events);
  const { capture, api } = createCapture(events);
  const microphoneUsers = new TestMicrophoneUsers();
  const sessions = new Map<string, Session>();
  const fromPartition = (partition: string) => {
    if (!sessions.has(partition)) sessions.set(partition, { fetch: fetchImpl } as unknown as Session);
    return sessions.get(partition)!;
  };
  t.mock.method(session, "fromPartition", fromPartition);

  const load = freshModules(import.meta.url, { electron: import.meta.resolve("../testElectron.ts") });
  const store = await load<typeof import("../../store/store.shared.ts")>("../../store/store.shared.ts");
  const contents = await load<typeof import("../../workspaceContents/workspaceContents.ts")>(
    "../../workspaceContents/workspaceContents.ts",
  );
  const cards = await load<typeof import("../../notifications/cards/nativeCards.ts")>(
    "../../notifications/cards/nativeCards.ts",
  );
  const live = await load<typeof import("../../state/live/transcriptionIndicator.ts")>(
    "../../state/live/transcriptionIndicator.ts",
  );
  const { externalMeetingAtom } = await load<typeof import("../../state/live/meetingState.shared.ts")>(
    "../../state/live/meetingState.shared.ts",
  );
  const { setUpTranslator } = await load<typeof import("../../i18n/translate.shared.ts")>(
    "../../i18n/translate.shared.ts",
  );
  const { ExternalMeetingOrchestrator } = await load<
    typeof import("../../external-meeting/orchestrator/externalMeetingOrchestrator.ts")
  >("../../external-meeting/orchestrator/externalMeetingOrchestrator.ts");
  const { createMeetingDetection } = await load<
    typeof import("../../external-meeting/detection/meetingDetection.ts")
  >("../../external-meeting/detection/meetingDetection.ts");
  const { setCurrentViewState } = await load<typeof import("../../state/settings/currentView.shared.ts")>(
    "../../state/settings/currentView.shared.ts",
  );
  await setUpTranslator();
  store.markStoreReady();

  const workspaces = [createWorkspace("acme", 1), createWorkspace("globex", 2)] as const;
  const [acme] = workspaces;
  const signIn = (accessToken: string, shown: readonly (typeof acme)[] = workspaces) =>
    showAccount(store, shown, ADA.userHash, accessToken);
  const showWorkspace = (index: number) => setCurrentViewState({ url: workspaces[index]!.entry.serverId });
  signIn(createToken());
  showWorkspace(0);

  const pages = workspaces.map(({ server: { url }, entry }, index) => {
    const page = Object.assign(new EventEmitter(), {
      id: 1_000_000 + index,
      session: fromPartition(entry.partition),
      isDestroyed: () => false,
      getURL: () => url,
      mainFrame: { url },
      send: (channel: string, state: { status: string } | null) =>
        events.push(
          `${channel === "external-meeting/state" ? entry.subdomain : channel}: ${state?.status ?? "idle"}`,
        ),
    }) as unknown as WebContents;
    contents.registerPage({
      contents: page,
      serverUrl: url,
      serverReference: entry.serverId,
      tabId: "__home__",
    });
    return page;
  });

  let shownStatus = "idle";
  store.desktopStore.sub(externalMeetingAtom, () => {
    const { status } = store.desktopStore.get(externalMeetingAtom);
    if (status !== shownStatus) events.push(status);
    shownStatus = status;
  });
  live.subscribeTranscriptionIndicatorState((state) => events.push(`dock: ${state?.status ?? "none"}`));
  store.listen(
    ({ type }) => type.startsWith("server/tab/"),
    ({ type, payload }) => {
      events.push(
        `${type.replace("server/", "")} ${payload.tabUrl ? new URL(payload.tabUrl).search : ""}`.trim(),
      );
    },
  );

  /** Call again to simulate a restart of the application, after stopping the last one. */
  const createOrchestrator = () =>
    new ExternalMeetingOrchestrator({
      createCapture({ onAuthExpired }) {
        capture.expireToken = onAuthExpired;
        return api;
      },
      detection: createMeetingDetection(undefined, microphoneUsers),
    });
  const orchestrator = createOrchestrator();
  t.after(() => {
    orchestrator.stop();
    cards.closeAllNativeCards();
  });

  const findCardPage = () => {
    const window = BaseWindow.getAllWindows().at(-1);
    return (window as unknown as { webContents: FakeWebContents } | undefined)?.webContents;
  };
  const sendFromCardPage = (page: FakeWebContents, channel: string, ...args: unknown[]) =>
    page.ipc.emit(`native-card/${channel}`, { sender: page, senderFrame: page.mainFrame }, ...args);

  /** Reads the cards as their window's page does, which must report within some seconds that it is ready. */
  function readCards(): readonly NativeCardView[] {
    const page = findCardPage();
    if (!page) return [];
    if (page.sent.length === 0) {
      Object.assign(page.mainFrame, { processId: 1, frameToken: "main" });
      sendFromCardPage(page, "ready");
    }
    const [, state] = page.sent.findLast(([channel]) => channel === "native-card/state") ?? [];
    return (state as NativeCardState | undefined)?.cards ?? [];
  }

  async function advance(milliseconds = 0): Promise<void> {
    let remaining = milliseconds;
    await settle();
    do {
      const step = Math.min(remaining, CLOCK_STEP_MS);
      t.mock.timers.tick(step);
      remaining -= step;
      await settle();
      readCards();
    } while (remaining > 0);
  }

  return {
    orchestrator,
    requests: orchestrator.requests,
    service,
    capture,
    microphoneUsers,
    createOrchestrator,
    pages,
    workspaces,
    store,
    signIn,
    showWorkspace,
    advance,
    events,
    takeEvents: () => events.splice(0),
    /** Does what a button of the dock does. */
    command: live.emitTranscriptionIndicatorCommand,
    readState: () => store.desktopStore.get(externalMeetingAtom),
    /** The texts of the open cards: "title | subtitle | buttons". */
    readCards: () =>
      readCards().map(({ title, subtitle, primaryLabel, secondaryLabel }) =>
        [title, subtitle, [primaryLabel, secondaryLabel].filter(Boolean).join(", ")].join(" | "),
      ),
    async answerCard(outcome: NativeCardOutcome): Promise<void> {
      const card = readCards().at(-1);
      if (!card) throw new Error("No card is shown");
      cards.actOnNativeCard(card.id, outcome);
      await advance();
    },
    /** Opens the last card's menu, and picks an item if one is given. Returns the labels. */
    async openCardMenu(label?: string): Promise<string[]> {
      sendFromCardPage(findCardPage()!, "open-menu", readCards().at(-1)!.id, { x: 0, y: 0 });
      const labels = controls.menus.readOpen()!.items.map((item) => item.label);
      if (label) controls.menus.pick("open", label);
      await advance();
      return labels;
    },
    failCardPage: () => findCardPage()!.emitRenderProcessGone("crashed"),
    /** Starts a take that is streaming when this resolves. */
    async startStreaming(options?: Parameters<typeof orchestrator.requests.manualStart>[0]): Promise<void> {
      const started = orchestrator.requests.manualStart(options);
      await advance();
      await started;
      events.length = 0;
    },
  };
}

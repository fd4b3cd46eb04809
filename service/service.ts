import type { ServerResponse } from "node:http";
import { createServer } from "node:https";
import type { Socket } from "node:net";
import type { RuntimeSettings } from "../runtime/settings.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { createAuthority } from "./authority/authority.ts";
import { type AuthorityControls, createAuthorityControls } from "./authority/authorityControls.ts";
import { createCertificate } from "./certificate.ts";
import type { Clips } from "./clips/clips.ts";
import type { Directory } from "./directory.ts";
import { parseServedHost, SERVED_HOST_PATTERNS } from "./environments.ts";
import { ERROR_REPORT_HOST, errorReportSite } from "./errorReports.ts";
import { createFaults, type Fault, type FaultTarget } from "./faults.ts";
import { createListener, listen, type ReceivedRequest, sendResponse, toRequest } from "./httpMessages.ts";
import type { Meetings } from "./meetings/meetings.ts";
import { createTranscriptionSocket, type TranscriptionControls } from "./meetings/transcriptionSocket.ts";
import type { Member } from "./notifier/member.ts";
import { createNotifierSocket, type NotifierControls } from "./notifier/notifierSocket.ts";
import { ARTICLE_HOST, FOREIGN_HOST } from "./pages/playground/addresses.ts";
import { type PlainPages, servePlainPages } from "./plainPages.ts";
import { createPlayground } from "./playground/playgroundRoutes.ts";
import { createRouteFinder } from "./routes.ts";
import { openRecords } from "./savedRecords.ts";
import { type SignedInAccount, signInByScript } from "./scriptedSignIn.ts";
import { createWebShell, type WebShell } from "./shell/webShell.ts";
import { createRouter } from "./sites.ts";
import { createUpdateFeed, UPDATE_FEED_HOST, type UpdateFeed } from "./updates/updateFeed.ts";
import { MARA } from "./users.ts";
import { createPageSocket } from "./web/memberApi.ts";
import { createUpgradeListener } from "./webSockets.ts";

const HOST_PATTERNS = [...SERVED_HOST_PATTERNS, FOREIGN_HOST, ARTICLE_HOST];

interface SignInOptions {
  /** Defaults to the development root. */
  readonly root?: string;
  /** Further accounts that share the session and its refresh token. */
  readonly linked?: readonly string[];
}

/** A minimal local Palvix server, for development and tests. */
export interface Service {
  /** Runtime settings that map the Palvix hosts to this server and trust its certificate. */
  readonly network: RuntimeSettings["network"];
  /** All requests received so far, in order. */
  readonly requests: readonly ReceivedRequest[];
  readonly authority: AuthorityControls;
  readonly directory: Directory;
  /** Finds what a user has in a workspace: chat rooms, notifications and calls. Mara if no user is given. */
  member(label: string, userHash?: string): Member;
  readonly updates: UpdateFeed;
  readonly notifier: NotifierControls;
  readonly meetings: Meetings;
  readonly clips: Clips;
  readonly transcription: TranscriptionControls;
  readonly shell: Pick<WebShell, "publish">;
  /** Signs a sample user in without a browser, and returns the tokens. */
  signIn(userHash: string, options?: SignInOptions): Promise<SignedInAccount>;
  /** Answers a request within this process. It meets no fault and is not added to `requests`. */
  handle(request: Request): Promise<Response>;
  /** Injects a fault for a host or a path prefix. Returns a function that removes the fault. */
  injectFault(target: FaultTarget, fault: Fault): () => void;
  /** Refuses connections, as if the machine were offline, until the returned function is called. */
  goOffline(): Promise<() => Promise<void>>;
  /** Starts to serve the sign-in pages to browsers without the host mapping. Resolves to their origins. */
  servePlainPages(): Promise<PlainPages["origins"]>;
  stop(): Promise<void>;
}

/** With `recordsFile`, keys, sessions and workspaces are kept in that file from one run to the next. */
export async function startService({
  recordsFile,
}: {
  readonly recordsFile?: string;
} = {}): Promise<Service> {
  const { key, certificate } = await createCertificate(HOST_PATTERNS);
  const { records, save } = openRecords(recordsFile);
  const authority = await createAuthority(records);
  const route = createRouter(authority, save);
  const notifier = createNotifierSocket(authority);
  const transcription = createTranscriptionSocket(authority);
  const findSocket = createRouteFinder({
    "GET /ws": notifier.endpoint,
    "GET /ws/transcribe/:meeting": transcription.endpoint,
    "GET /ws/page": createPageSocket(authority),
  });
  const playground = createPlayground();
  const updates = createUpdateFeed();
  const shell = createWebShell();
  const faults = createFaults();
  const requests: ReceivedRequest[] = [];
  const connections = new Map<number, Socket>();
  let plainPages: PlainPages | undefined;

  async function handle(request: Request): Promise<Response> {
    const { hostname } = new URL(request.url);
    if (hostname === ERROR_REPORT_HOST) return errorReportSite(request);
    if (hostname === UPDATE_FEED_HOST) return updates.serve(request);
    const host = parseServedHost(hostname);
    const shellAnswer = host?.label && shell.serve(request);
    if (shellAnswer) return shellAnswer;
    return (await playground(request)) ?? (host ? route(request, host) : new Response(null, { status: 421 }));
  }

  async function receive(
    received: ReceivedRequest,
    response: ServerResponse,
    act: () => Promise<Response | undefined> = () => handle(toRequest(received)),
  ): Promise<void> {
    const { upload: _, ...record } = received;
    requests.push(record);
    const answer = await faults.apply({
      url: new URL(received.url),
      response,
      connection: connections.get(response.socket?.remotePort ?? 0),
      act,
    });
    if (answer) await sendResponse(answer, response);
  }

  const server = createServer({ key, cert: certificate }, createListener("https", receive));
  // A request fails if its kept connection is closed just then. Chromium repeats it, but the stand-in does not.
  server.keepAliveTimeout = 0;
  server.on("upgrade", createUpgradeListener(authority, findSocket, receive));
  server.on("connection", (socket: Socket) => {
    const port = socket.remotePort ?? 0;
    connections.set(port, socket);
    socket.once("close", () => connections.delete(port));
  });
  const close = () =>
    new Promise<void>((resolve) => {
      server.close(() => resolve());
      for (const socket of connections.values()) socket.destroy();
    });

  const port = await listen(server);
  return {
    network: {
      hosts: Object.fromEntries(HOST_PATTERNS.map((pattern) => [pattern, `127.0.0.1:${port}`])),
      certificate,
    },
    requests,
    authority: createAuthorityControls(authority),
    directory: authority.directory,
    member(label, userHash = MARA.userHash) {
      const member = authority.members.list(userHash).find(({ workspace }) => workspace.label === label);
      if (!member) throw new Error(`${userHash} is no member of ${label}`);
      return member;
    },
    notifier: notifier.controls,
    meetings: authority.meetings,
    clips: authority.clips,
    transcription: transcription.controls,
    updates,
    shell,
    signIn: (userHash, { root = DEVELOPMENT_ROOT, linked = [] } = {}) =>
      signInByScript(handle, root, [userHash, ...linked]),
    handle,
    injectFault: faults.add,
    async goOffline() {
      await close();
      return async () => void (await listen(server, port));
    },
    async servePlainPages() {
      plainPages ??= await servePlainPages(route);
      return plainPages.origins;
    },
    stop() {
      plainPages?.stop();
      return close();
    },
  };
}

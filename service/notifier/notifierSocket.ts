import type { WebSocket } from "ws";
import * as z from "zod/mini";
import { type Authority, recordRefusal } from "../authority/authority.ts";
import { parseInput, parseJson, parseQuery, Refusal } from "../authority/refusal.ts";
import type { ServedHost } from "../environments.ts";
import type { SocketEndpoint } from "../webSockets.ts";
import type { Frame } from "./frames.ts";
import type { Member } from "./member.ts";

/** A client's connection. It receives the member's frames once it has authenticated. */
interface NotifierConnection {
  readonly label: string;
  readonly member?: Member;
  /** How many tokens the service has accepted on this connection. */
  readonly authentications: number;
}

/**
 * What happens to frames on their way to the clients. "hold" and "reverse" keep them until the disturbance is
 * removed, and then send them in order or newest first.
 */
type Disturbance = "hold" | "reverse" | "repeat" | "lose";

export interface NotifierControls {
  readonly connections: ReadonlySet<NotifierConnection>;
  /** Disturbs the frames of a workspace, or of all, until the returned function is called. */
  disturb(disturbance: Disturbance, label?: string): () => void;
  /** Closes the connections of a workspace, or of all. Without a close code, cuts them off. */
  disconnect(label?: string, closeCode?: number): void;
}

interface Connection extends NotifierConnection {
  readonly socket: WebSocket;
  readonly request: Request;
  readonly host: ServedHost;
  token?: string;
  member?: Member;
  authentications: number;
  unsubscribe?(): void;
}

const HEARTBEAT = "--heartbeat--";

const frameSchema = z.discriminatedUnion("type", [
  z.strictObject({
    type: z.literal("authenticate"),
    data: z.strictObject({ token: z.string(), user_id: z.int(), client_type: z.literal("web") }),
  }),
  z.strictObject({ type: z.literal(HEARTBEAT), data: z.strictObject({ message: z.literal(HEARTBEAT) }) }),
]);

export function createNotifierSocket(authority: Authority) {
  const { members, nativeSessions } = authority;
  const connections = new Set<Connection>();
  let disturbed: { kind: Disturbance; label?: string; held: (() => void)[] } | undefined;

  function send({ socket, label }: Connection, frame: Frame): void {
    const transmit = () => socket.send(JSON.stringify(frame));
    const active = disturbed && label === (disturbed.label ?? label) ? disturbed : undefined;
    if (active?.kind === "hold") active.held.push(transmit);
    else if (active?.kind === "reverse") active.held.unshift(transmit);
    else if (active?.kind !== "lose") transmit();
    if (active?.kind === "repeat") transmit();
  }

  /** Returns the member that the connection's token proves. */
  async function identify({ host, token }: Connection): Promise<Member> {
    const { user } = await nativeSessions.identify(host.root, token);
    const member = members.find(user.userHash, host);
    if (!member) throw new Refusal(403, "FORBIDDEN_ACCESS", "The account is no member of this workspace");
    return member;
  }

  async function handleFrame(connection: Connection, data: Buffer, isBinary: boolean): Promise<void> {
    const frame = parseInput(frameSchema, isBinary ? undefined : parseJson(data.toString()));
    if (frame.type === HEARTBEAT) {
      if (!connection.member)
        throw new Refusal(400, "NOT_AUTHENTICATED", "A heartbeat came before the token");
      await identify(connection);
      return send(connection, frame);
    }
    connection.token = frame.data.token;
    const member = await identify(connection);
    if (member.user.userId !== frame.data.user_id || member !== (connection.member ?? member))
      throw new Refusal(
        403,
        "USER_ID_MISMATCH",
        "The token is about another user than before or than stated",
      );
    connection.member = member;
    connection.authentications += 1;
    connection.unsubscribe ??= member.subscribe((event) => send(connection, event));
    send(connection, { type: "authenticated", data: {} });
  }

  /** Tells the client why it is refused, and closes the connection. */
  function refuse(connection: Connection, error: unknown): void {
    const { key } = recordRefusal(authority, connection.request.url, error);
    send(connection, { type: "error", data: { key: key === "UNAUTHORIZED" ? "ACCESS_TOKEN_INVALID" : key } });
    connection.socket.close(1008, key);
  }

  nativeSessions.subscribe(() => {
    for (const connection of connections)
      if (connection.member) identify(connection).catch((error) => refuse(connection, error));
  });

  const endpoint: SocketEndpoint = {
    protocol: "zorbel-ws-v1",
    accept(request, host) {
      const label = host.label!;
      const auth_epoch = z.string().check(z.regex(/^[1-9]\d*$/));
      parseQuery(z.strictObject({ subdomain: z.literal(label), auth_epoch }), new URL(request.url));
      return (socket) => {
        const connection: Connection = { socket, request, host, label, authentications: 0 };
        connections.add(connection);
        // A token is verified asynchronously, and the next frame must not overtake it.
        let lastFrame = Promise.resolve();
        socket.on("message", (data: Buffer, isBinary) => {
          lastFrame = lastFrame
            .then(() => handleFrame(connection, data, isBinary))
            .catch((error) => refuse(connection, error));
        });
        socket.on("close", () => {
          connections.delete(connection);
          connection.unsubscribe?.();
        });
      };
    },
  };

  const controls: NotifierControls = {
    connections,
    disturb(kind, label) {
      const own = { kind, label, held: [] as (() => void)[] };
      disturbed = own;
      return () => {
        if (disturbed === own) disturbed = undefined;
        for (const transmit of own.held.splice(0)) transmit();
      };
    },
    disconnect(label, closeCode) {
      for (const connection of connections) {
        if (connection.label !== (label ?? connection.label)) continue;
        if (closeCode === undefined) connection.socket.terminate();
        else connection.socket.close(closeCode);
      }
    },
  };

  return { endpoint, controls };
}

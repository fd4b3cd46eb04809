import type { ChatMessage, Frame } from "../notifier/frames.ts";
import type { WorkspaceContents, WorkspacePage } from "../sampleContent.ts";
import { handleCallFrame, startReportingRings } from "./incomingCall.ts";
import { navigate } from "./router.ts";
import { read } from "./serviceApi.ts";

/* Follows what happens to the member while the page is loaded. */

const RECONNECT_MS = 3000;

interface CenterItem {
  readonly notification_id: number;
  readonly workspace_id: number;
  readonly is_silent: boolean;
  readonly desktop_notification?: {
    readonly title: string;
    readonly body: string;
    readonly redirect_url: string;
  };
}

function notify(title: string, path: string, options: NotificationOptions): void {
  if (document.hasFocus() && location.pathname === path) return;
  new Notification(title, options).onclick = () => void navigate(path);
}

/** Uses the same tags as the desktop application, so that nothing is shown twice when the page takes over. */
function alertAbout({ type, data }: Frame, { userHash, contents }: WorkspacePage): void {
  if (type === "notification") {
    const { notification_id, workspace_id, is_silent, desktop_notification: text } = data as CenterItem;
    const tag = `notification:${workspace_id}:${notification_id}:desktop`;
    if (text && !is_silent) notify(text.title, text.redirect_url, { body: text.body, tag });
  }
  if (type === "messenger:message:new" || type === "messenger:thread:reply:new") {
    const { message } = data as { message: ChatMessage };
    const { chat_room_hash: id, chat_message_hash: hash, author, body } = message;
    if (author.user_hash === userHash) return;
    const room = contents.rooms.find((one) => one.id === id)?.name ?? id;
    const tag = `messenger:${id}:${hash}:${userHash}`;
    notify(`${room} · ${author.first_name}`, `/chats/${id}`, { body, tag, icon: author.avatar_url });
  }
}

/** Connects to the service, and calls `update` whenever the page's contents have changed there. */
export function followMember(page: WorkspacePage, update: (contents: WorkspaceContents) => void): void {
  // Of a workspace's tabs, only the one that holds the lock alerts the user.
  let isAlerting = false;
  void navigator.locks.request("alerts", () => {
    isAlerting = true;
    startReportingRings();
    return new Promise(() => {});
  });

  async function refresh(): Promise<void> {
    const contents = await read<WorkspaceContents>("contents");
    if (contents && JSON.stringify(contents) !== JSON.stringify(page.contents)) update(contents);
  }

  function connect(): void {
    const socket = new WebSocket(`wss://${location.host}/ws/page`, "palvix-page-v1");
    // The contents may have changed while there was no connection.
    socket.onopen = refresh;
    socket.onmessage = ({ data }) => {
      const frame: Frame = JSON.parse(data);
      if (frame.type.startsWith("meeting:ring")) return handleCallFrame(frame);
      if (isAlerting) alertAbout(frame, page);
      void refresh();
    };
    socket.onclose = () => setTimeout(connect, RECONNECT_MS);
  }
  connect();
}

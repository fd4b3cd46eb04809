import { type DragEvent, type KeyboardEvent, type MouseEvent, useEffect, useState } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { isDeveloperModeEnabledAtom } from "../../../state/settings/settings.shared.ts";
import {
  SIDE_BAR_SERVER_COPY_URL,
  SIDE_BAR_SERVER_FORCE_RELOAD,
  SIDE_BAR_SERVER_OPEN_DEV_TOOLS,
  SIDE_BAR_SERVER_RELOAD,
  SIDE_BAR_SERVER_REMOVE,
  SIDE_BAR_SERVERS_SORTED,
} from "../../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../../store/store.shared.ts";
import { PlusIcon } from "../../kit/icons.tsx";
import { invokeMain } from "../invokeMain.ts";
import { selectWorkspace, showAccountScreen } from "../pageDispatch.ts";
import {
  computeServerInitials,
  formatServerBadge,
  getDisplayName,
  getInitialsHue,
} from "./workspaceNames.ts";

const DRAG_TYPE = "application/x-zorbel-workspace";

function moveTo(ids: readonly string[], id: string, index: number): string[] {
  const others = ids.filter((other) => other !== id);
  return others.toSpliced(index, 0, id);
}

interface SideBarProps {
  readonly servers: readonly Server[];
  readonly selectedId: string | undefined;
}

export function SideBar({ servers, selectedId }: SideBarProps) {
  const ids = servers.map(getServerId);
  const [drag, setDrag] = useState<{ readonly id: string; readonly order: readonly string[] }>();
  const shown = drag ? servers.toSorted((a, b) => place(a, drag.order) - place(b, drag.order)) : servers;

  const sort = (order: readonly string[]) => {
    if (order.some((id, index) => id !== ids[index]))
      dispatch({ type: SIDE_BAR_SERVERS_SORTED, payload: order });
  };
  const dragOver = (event: DragEvent, id: string) => {
    if (!drag) return;
    event.preventDefault();
    if (id !== drag.id) setDrag({ ...drag, order: moveTo(drag.order, drag.id, drag.order.indexOf(id)) });
  };
  const moveByKey = (event: KeyboardEvent, id: string) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    const index = ids.indexOf(id) + (step ?? 0);
    if (!event.altKey || !step) return;
    event.preventDefault();
    if (index >= 0 && index < ids.length) sort(moveTo(ids, id, index));
  };

  return (
    <nav className="side-bar" onDrop={() => drag && sort(drag.order)}>
      <div className="side-bar-band" />
      <ul aria-label={t("sidebar.workspaces")}>
        {shown.map((server, index) => {
          const id = getServerId(server);
          return (
            <li
              key={id}
              data-selected={id === selectedId}
              data-unread={Boolean(server.badge)}
              data-dragged={id === drag?.id}
              onDragOver={(event) => dragOver(event, id)}
            >
              <ServerButton
                server={server}
                isSelected={id === selectedId}
                shortcutNumber={index < 9 ? index + 1 : undefined}
                onKeyDown={(event) => moveByKey(event, id)}
                onDragStart={(event) => {
                  event.dataTransfer.effectAllowed = "move";
                  event.dataTransfer.setData(DRAG_TYPE, id);
                  setDrag({ id, order: ids });
                }}
                onDragEnd={() => setDrag(undefined)}
              />
            </li>
          );
        })}
      </ul>
      <button
        type="button"
        className="add-workspace"
        aria-label={t("sidebar.addAccount")}
        title={t("sidebar.addAccount")}
        onClick={showAccountScreen}
      >
        <PlusIcon />
      </button>
    </nav>
  );
}

function place(server: Server, order: readonly string[]): number {
  const index = order.indexOf(getServerId(server));
  return index === -1 ? order.length : index;
}

interface ServerButtonProps {
  readonly server: Server;
  readonly isSelected: boolean;
  readonly shortcutNumber: number | undefined;
  onKeyDown(event: KeyboardEvent): void;
  onDragStart(event: DragEvent): void;
  onDragEnd(): void;
}

function ServerButton({ server, isSelected, shortcutNumber, ...handlers }: ServerButtonProps) {
  const id = getServerId(server);
  const badge = formatServerBadge(server);
  const name = getDisplayName(server);
  const description = describe(server, name, shortcutNumber);
  // Preconnect on hover or focus so that a click loads faster. A failure only loses the head start.
  const warmUp = () => {
    if (!isSelected) invokeMain("wcv/preconnect", { serverId: id }).catch(() => {});
  };
  return (
    <button
      type="button"
      className="workspace-button"
      draggable
      aria-current={isSelected ? "true" : undefined}
      aria-keyshortcuts="Alt+ArrowUp Alt+ArrowDown"
      aria-label={description}
      title={description}
      onClick={() => selectWorkspace(id)}
      onPointerEnter={warmUp}
      onFocus={warmUp}
      onContextMenu={(event) => showMenu(event, id, name)}
      {...handlers}
    >
      <ServerLogo server={server} name={name} />
      {badge && (
        <span className="badge" data-tone={badge === "!" ? "warning" : "count"} aria-hidden="true">
          {badge}
        </span>
      )}
    </button>
  );
}

function describe(server: Server, name: string, shortcutNumber: number | undefined): string {
  const keys = desktopProcess.platform === "darwin" ? "⌥⌘" : "Ctrl+Shift+";
  const count = typeof server.badge === "number" ? server.badge : 0;
  return [
    shortcutNumber ? `${name} (${keys}${shortcutNumber})` : name,
    count > 0 && t("sidebar.tooltips.unreadMessage", { count }),
    server.badge === "•" && t("sidebar.tooltips.unreadActivity"),
    server.userLoggedIn === false && t("sidebar.tooltips.userNotLoggedIn"),
  ]
    .filter(Boolean)
    .join("\n");
}

function ServerLogo({ server, name }: { readonly server: Server; readonly name: string }) {
  const source = server.logoUrl || server.favicon;
  const [loaded, setLoaded] = useState<string>();
  const [attempt, setAttempt] = useState(0);
  const isLoaded = loaded === source;

  // Retry the logo on 'online', because the app often starts before the network is up.
  useEffect(() => {
    if (isLoaded) return;
    const tryAgain = () => setAttempt((count) => count + 1);
    addEventListener("online", tryAgain);
    return () => removeEventListener("online", tryAgain);
  }, [isLoaded]);

  return (
    <>
      {source && (
        <img
          key={attempt}
          src={source}
          alt=""
          draggable={false}
          hidden={!isLoaded}
          onLoad={() => setLoaded(source)}
          onError={() => setLoaded(undefined)}
        />
      )}
      {!(source && isLoaded) && (
        <svg className="initials" viewBox="0 0 32 32" aria-hidden="true">
          <rect width="32" height="32" fill={getInitialsHue(server.url)} />
          <text x="16" y="16">
            {computeServerInitials(name, server.url)}
          </text>
        </svg>
      )}
    </>
  );
}

const MENU_ACTIONS = {
  reload: SIDE_BAR_SERVER_RELOAD,
  "copy-url": SIDE_BAR_SERVER_COPY_URL,
  "open-dev-tools": SIDE_BAR_SERVER_OPEN_DEV_TOOLS,
  "force-reload": SIDE_BAR_SERVER_FORCE_RELOAD,
  remove: SIDE_BAR_SERVER_REMOVE,
} as const;

async function showMenu(event: MouseEvent, serverId: string, name: string): Promise<void> {
  event.preventDefault();
  const chosen = await invokeMain("chrome-bar/show-popup-menu", {
    items: [
      { type: "header", label: name.slice(0, 200) },
      { type: "item", id: "reload", label: t("sidebar.item.reload") },
      { type: "item", id: "copy-url", label: t("sidebar.item.copyCurrentUrl") },
      ...(desktopStore.get(isDeveloperModeEnabledAtom)
        ? [{ type: "item" as const, id: "open-dev-tools", label: t("sidebar.item.openDevTools") }]
        : []),
      { type: "item", id: "force-reload", label: t("sidebar.item.reloadClearingCache") },
      { type: "separator" },
      { type: "item", id: "remove", label: t("sidebar.item.remove"), danger: true },
    ],
    anchor: { x: event.clientX, y: event.clientY },
  });
  const type = MENU_ACTIONS[chosen as keyof typeof MENU_ACTIONS];
  if (type) dispatch({ type, payload: serverId });
}

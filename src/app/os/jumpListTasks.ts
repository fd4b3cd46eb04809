/*
 * Turns the stored servers into Windows jump list tasks and applies them again whenever the
 * resulting list changes. Servers without a usable web address or label are dropped, the rest are
 * reduced to one per URL and cut to a fixed number. A failed update is only logged.
 */
import { app, type JumpListItem } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { truncateByCodePoint } from "../../lang/text.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { tryNormalizeHttpUrl } from "../../servers/serverIdentity.shared.ts";
import type { RootState } from "../../store/rootState.shared.ts";
import { select, watch } from "../../store/store.shared.ts";

const logger = createLogger("ui/jumpList");

const MAX_JUMP_LIST_WORKSPACES = 8;
const MAX_LABEL_LENGTH = 64;

interface JumpListWorkspace {
  readonly label: string;
  readonly url: string;
}

/** Keeps one task per workspace URL in the Windows jump list. Two accounts may be members of one workspace. */
export function setupJumpList(): Undo | undefined {
  if (process.platform !== "win32" || !app.isPackaged || process.windowsStore) return undefined;
  return watch(
    (state) => JSON.stringify(selectWorkspaces(state)),
    () => applyJumpList(select(selectWorkspaces)),
  );
}

function selectWorkspaces({ servers }: RootState): JumpListWorkspace[] {
  const workspaces = servers.flatMap((server) => toWorkspace(server) ?? []);
  // For a repeated URL, a `Map` keeps the position of the first entry but the label of the last.
  const byUrl = new Map(workspaces.map((workspace) => [workspace.url, workspace]));
  return [...byUrl.values()].slice(0, MAX_JUMP_LIST_WORKSPACES);
}

function toWorkspace(server: Server): JumpListWorkspace | undefined {
  const url = tryNormalizeHttpUrl(server.url);
  if (!url) return undefined;
  // Cleaning comes before the fallback, so a name of only spaces counts as missing and the title
  // is tried next.
  const label = cleanLabel(server.workspaceName) || cleanLabel(server.title) || cleanLabel(new URL(url).host);
  return label ? { label, url } : undefined;
}

function cleanLabel(text = ""): string {
  return truncateByCodePoint(text.replace(/\p{Cc}/gu, " ").trim(), MAX_LABEL_LENGTH, "");
}

function applyJumpList(workspaces: readonly JumpListWorkspace[]): void {
  try {
    const result = app.setJumpList(
      workspaces.length === 0 ? null : [{ type: "tasks", items: workspaces.map(toTask) }],
    );
    if (result !== "ok") logger.warn("Windows did not accept the jump list", { result });
  } catch (error) {
    logger.warn("Could not update the jump list", error);
  }
}

/** The task starts a second instance, which hands the URL to the running one as a link. */
function toTask({ label, url }: JumpListWorkspace): JumpListItem {
  return {
    type: "task",
    title: t("jumpList.openWorkspace", { name: label }),
    description: url,
    program: process.execPath,
    args: `"${url}"`,
    iconPath: process.execPath,
    iconIndex: 0,
  };
}

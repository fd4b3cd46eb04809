/*
 * Derives what the picker shows from the polled state: a notice or the sources, which of them pass
 * the filter, and which one is preselected. The functions change nothing and depend only on their
 * arguments and the translations.
 */
import { t } from "../../../i18n/translate.shared.ts";
import type { ScreenSource } from "../../../ipc/contracts/rootWindowContracts.shared.ts";
import type { ScreenSourceFeed } from "./screenSourceFeed.ts";

export type SourceKind = ScreenSource["kind"];

export type SourceNoticeKind =
  "loading" | "load-failed" | "permission-denied" | "session-locked" | "screens-unavailable";

/** Returns undefined if the sources can be shown. */
export function getSourceNoticeKind(state: ScreenSourceFeed, kind: SourceKind): SourceNoticeKind | undefined {
  // The order matters. Before the first answer the other fields hold initial values, and after a
  // failure they may stem from an older listing, so both cases come before the access check.
  if (!state.hasFetched) return "loading";
  if (state.sourceLoadFailed) return "load-failed";
  if (!state.hasScreenAccess) return "permission-denied";
  if (kind === "window" || state.screenAvailability === "available") return undefined;
  return state.screenAvailability === "session-locked" ? "session-locked" : "screens-unavailable";
}

export function getDisplayName({ name }: ScreenSource): string {
  return name.trim() || t("screenSharing.untitledWindow");
}

export function findVisibleSources(
  sources: readonly ScreenSource[],
  kind: SourceKind,
  filter: string,
): readonly ScreenSource[] {
  // An empty query is contained in each name, so it hides nothing. Screens are not filtered by
  // name at all.
  const query = filter.trim().toLowerCase();
  const isVisible = ({ name }: ScreenSource) => kind === "screen" || name.toLowerCase().includes(query);
  return sources.filter((source) => source.kind === kind && isVisible(source));
}

/** The primary screen, or the only window. Among several windows the user has to choose. */
export function pickDefaultSource(
  visible: readonly ScreenSource[],
  kind: SourceKind,
): ScreenSource | undefined {
  if (kind === "window") return visible.length === 1 ? visible[0] : undefined;
  // Falls back to the first screen if none is marked as primary, and to undefined if the list is
  // empty.
  return visible.find(({ display }) => display?.isPrimary) ?? visible[0];
}

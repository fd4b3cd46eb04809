/*
 * Declares the settings for workspaces: how long they stay live, their zoom levels, and which
 * protocols may open other applications. The two records treat damage differently, since zoom
 * levels lose only their bad entries while the protocol decisions are accepted or refused as a
 * whole.
 */
import { isBoundedString, isRecord } from "../../lang/values.shared.ts";
import { createPersistedAtom } from "./persistedAtom.shared.ts";
import { isFiniteNumber, keepEntries, oneOf, roundStored } from "./storedValues.shared.ts";

/**
 * The type and the validator both derive from this list, so a new mode is added here.
 */
const WORKSPACE_LIFECYCLE_MODES = ["always-live", "lazy"] as const;
export type WorkspaceLifecycleMode = (typeof WORKSPACE_LIFECYCLE_MODES)[number];

/** Null until the user chooses a mode. Null means "lazy". */
export const { atom: workspaceLifecycleAtom, set: setWorkspaceLifecycle } =
  createPersistedAtom<WorkspaceLifecycleMode | null>(
    "workspaceLifecycle",
    null,
    oneOf(null, ...WORKSPACE_LIFECYCLE_MODES),
  );
/**
 * The setter is not exported, so other modules mark a choice as explicit through
 * chooseWorkspaceLifecycle.
 */
const lifecycleExplicitSetting = createPersistedAtom("workspaceLifecycleExplicit", false);
export const workspaceLifecycleExplicitAtom = lifecycleExplicitSetting.atom;

/**
 * Both values belong together: reconcileWorkspaceLifecycleChoice resets a mode to null if the
 * explicit flag is not set and no override forces it.
 */
export function chooseWorkspaceLifecycle(mode: WorkspaceLifecycleMode): void {
  lifecycleExplicitSetting.set(true);
  setWorkspaceLifecycle(mode);
}

const MAX_ZOOMED_WORKSPACES = 256;
const MAX_REFERENCE_LENGTH = 8192;
const MIN_ZOOM_LEVEL = -9;
const MAX_ZOOM_LEVEL = 9;

/**
 * Rounds first, then limits: 2.5 gives 3, -2.5 gives -2 and 12 gives 9. NaN would pass through
 * both steps, so stored levels are checked for being finite beforehand.
 */
export function clampZoomLevel(level: number): number {
  return Math.min(Math.max(roundStored(level), MIN_ZOOM_LEVEL), MAX_ZOOM_LEVEL);
}

/** Zoom levels by server id or URL. */
export const { atom: workspaceZoomLevelsAtom, set: setWorkspaceZoomLevels } = createPersistedAtom<
  Readonly<Record<string, number>>
>("workspaceZoomLevels", {}, (value) =>
  keepEntries(value, MAX_ZOOMED_WORKSPACES, (level, reference) =>
    isBoundedString(reference, MAX_REFERENCE_LENGTH, false) && isFiniteNumber(level)
      ? clampZoomLevel(level)
      : undefined,
  ),
);

const MAX_EXTERNAL_PROTOCOLS = 256;
const MAX_PROTOCOL_LENGTH = 128;

/** The user's remembered decisions, by scheme ("zoommtg:"), on whether links may open another application. */
export const { atom: externalProtocolsAtom, set: setExternalProtocols } = createPersistedAtom<
  Readonly<Record<string, boolean>>
>("externalProtocols", {}, normalizeExternalProtocols);

/**
 * One bad entry or a 257th one refuses the whole record, so a partial set of decisions is never
 * accepted.
 */
function normalizeExternalProtocols(value: unknown): Readonly<Record<string, boolean>> | undefined {
  if (!isRecord(value)) return undefined;
  const entries = Object.entries(value);
  const isValid =
    entries.length <= MAX_EXTERNAL_PROTOCOLS &&
    entries.every(
      ([protocol, allowed]) =>
        isBoundedString(protocol, MAX_PROTOCOL_LENGTH, false) && typeof allowed === "boolean",
    );
  return isValid ? (Object.fromEntries(entries) as Record<string, boolean>) : undefined;
}

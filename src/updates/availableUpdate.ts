/*
 * Decides what to do with a version that the update feed announces. The functions only turn facts
 * into one tagged outcome and store nothing, so acting on the result is left to the caller. The
 * checks run in a fixed order and the first match wins: a running download, unusable metadata, a
 * skip, then the comparison of versions.
 */
import greaterThan from "semver/functions/gt.js";
import { toError } from "../lang/errors.shared.ts";

export interface AvailableUpdateFacts {
  /** As announced by the feed. */
  readonly version: unknown;
  readonly currentVersion: string;
  readonly skippedUpdateVersion: string | null;
  readonly stagedUpdateResumeVersion: string | null;
  readonly manualCheckPending: boolean;
  readonly isEachUpdatesSettingConfigurable: boolean;
  readonly canInstallUpdates: boolean;
  readonly isDownloadingOrStaged: boolean;
}

export interface UpdateOffer {
  readonly kind: "offer";
  readonly version: string;
  /** True if the previous process staged a different version. */
  readonly discardsStaleStagedMarker: boolean;
  readonly deferUntilSafe: boolean;
}

export type AvailableUpdateOutcome =
  | { readonly kind: "owned-by-download" }
  | { readonly kind: "invalid-metadata"; readonly error: Error }
  | {
      readonly kind: "skipped" | "not-newer" | "ineligible-build" | "restore-staged";
      readonly version: string;
    }
  | UpdateOffer;

/** Throws if either text is not a semantic version. */
export function isNewerVersion(version: string, currentVersion: string): boolean {
  return greaterThan(version, currentVersion);
}

/** A manual check lifts a skip, unless an administrator has fixed the update settings. */
export function classifyAvailableUpdate(facts: AvailableUpdateFacts): {
  readonly outcome: AvailableUpdateOutcome;
  readonly restoresSkippedVersion: boolean;
} {
  const { version } = facts;
  const keepingSkip = (outcome: AvailableUpdateOutcome) => ({ outcome, restoresSkippedVersion: false });
  if (facts.isDownloadingOrStaged) return keepingSkip({ kind: "owned-by-download" });
  if (typeof version !== "string" || version === "") {
    const error = new Error("Update metadata did not include a valid version");
    return keepingSkip({ kind: "invalid-metadata", error });
  }
  // Compares the exact text, so "v2.0.0" does not match a skipped "2.0.0".
  const isSkipped = version === facts.skippedUpdateVersion;
  if (isSkipped && !(facts.manualCheckPending && facts.isEachUpdatesSettingConfigurable)) {
    return keepingSkip({ kind: "skipped", version });
  }
  // The skip is lifted whatever the outcome: a manual check for a skipped 2.0.0 while 2.0.0 is
  // running gives "not-newer" and still restores the version.
  return { outcome: classifyVersion(version, facts), restoresSkippedVersion: isSkipped };
}

function classifyVersion(version: string, facts: AvailableUpdateFacts): AvailableUpdateOutcome {
  // The semver comparison throws on text such as "latest", which becomes an outcome here instead
  // of reaching the caller.
  try {
    if (!isNewerVersion(version, facts.currentVersion)) return { kind: "not-newer", version };
  } catch (error) {
    return { kind: "invalid-metadata", error: toError(error) };
  }
  if (!facts.canInstallUpdates) return { kind: "ineligible-build", version };
  // Must come before the offer: past this line, a staged version that is not null is a different
  // one. With 2.0.0 staged and 2.1.0 announced, the offer discards the stale marker.
  if (version === facts.stagedUpdateResumeVersion) return { kind: "restore-staged", version };
  return {
    kind: "offer",
    version,
    discardsStaleStagedMarker: facts.stagedUpdateResumeVersion !== null,
    deferUntilSafe: !facts.manualCheckPending,
  };
}

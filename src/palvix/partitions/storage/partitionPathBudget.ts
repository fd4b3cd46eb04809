import path from "node:path";
import { createLogger } from "../../../logging/logger.shared.ts";
import { PRODUCTION_ROOT } from "../../../palvixProtocol/serviceHostNames.shared.ts";
import { getServerPartition } from "../../../servers/serverIdentity.shared.ts";
import { PARTITIONS_DIRECTORY_NAME, PERSIST_PARTITION_PREFIX } from "./partitionDirectories.ts";

const logger = createLogger("app/partitionPathBudget");

const WINDOWS_MAX_PATH = 260;
const COMFORTABLE_HEADROOM = 20;

/** Only the digest of the URL enters a partition's name, so every workspace gives the same length. */
const REPRESENTATIVE_WORKSPACE = { workspaceUserId: 9_999_999, url: `https://workspace.${PRODUCTION_ROOT}/` };
/** The deepest file that Chromium creates inside a partition. */
const DEEPEST_LEAF = ["Service Worker", "CacheStorage", "0".repeat(32), "index-dir", "the-real-index"];

interface PartitionPathBudget {
  readonly partitionDirectoryLength: number;
  readonly worstCasePathLength: number;
  readonly headroom: number;
}

/** Logs if partitions come near the Windows path limit, beyond which Chromium's caches fail silently. */
export function warnOnInsufficientPartitionPathBudget(
  sessionDataPath: string,
): PartitionPathBudget | undefined {
  if (process.platform !== "win32") return undefined;
  const directory = getServerPartition(REPRESENTATIVE_WORKSPACE).slice(PERSIST_PARTITION_PREFIX.length);
  const { length } = path.join(sessionDataPath, PARTITIONS_DIRECTORY_NAME, directory, ...DEEPEST_LEAF);
  const budget = {
    partitionDirectoryLength: directory.length,
    worstCasePathLength: length,
    headroom: WINDOWS_MAX_PATH - length,
  };
  if (budget.headroom < 0) {
    const details = {
      ...budget,
      sessionDataPathLength: sessionDataPath.length,
      consequence: "per-workspace HTTP cache and service workers cannot be created",
      remedy: "run Zorbel from a profile closer to the drive root, or enable the Windows long-path policy",
    };
    logger.error("Workspace storage paths exceed the Windows path limit", JSON.stringify(details));
  } else if (budget.headroom < COMFORTABLE_HEADROOM) {
    logger.warn("Workspace storage paths are close to the Windows path limit", JSON.stringify(budget));
  }
  return budget;
}

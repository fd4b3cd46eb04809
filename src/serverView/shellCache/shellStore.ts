/*
 * Keeps downloaded shell builds and their documents on disk, and decides what of them may be
 * served. A build grows in a partial folder from `beginBuild` on, and `completeBuild` marks it and
 * renames it into place. Documents go through `addDocument` and `commitDocuments`, and
 * `adoptBuild` comes last, because it points the group at the build. Lookups start from the
 * group's current record, go on to the build's marker and manifest, and end at a file whose size
 * must match. Records, indexes and manifests are cached as promises, so code that changes those
 * files must also update or drop the cached entry.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import * as z from "zod/mini";
import { sha256Hex } from "../../lang/sha256.shared.ts";
import { MS_PER_DAY } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { readJsonValidated } from "../../platform/files/optionalFiles.ts";
import { renameWithRetry } from "../../platform/files/renameWithRetry.ts";
import { matchShell } from "./shellDocumentUrls.ts";
import {
  fileSize,
  listDirectory,
  pathExists,
  removeDirectory,
  writeFileAtomic,
  writeJsonAtomic,
} from "./shellFiles.ts";
import { SHELL_GROUP_ROOTS, type ShellGroup } from "./shellGroups.ts";
import {
  isValidShellBuildId,
  normalizeShellManifest,
  PARTIAL_BUILD_SUFFIX,
  type ShellManifest,
  shellBuildIdSchema,
} from "./shellManifest.ts";

const logger = createLogger("shell-store");

const STORE_VERSION_DIRECTORY = "v1";
const MANIFEST_FILE = "manifest.json";
/**
 * An empty marker. Only its presence counts, and it is written after all other files of a build.
 */
const COMPLETE_FILE = "COMPLETE";
const ASSETS_DIRECTORY = "files";
/**
 * Asset files are named by the hash of their key, 64 lowercase hex digits. A name such as
 * `.0123456789abcdef.tmp` does not match.
 */
const ASSET_FILE_NAME = /^[0-9a-f]{64}$/;

/** How long documents are served after the origin last named their build as live. */
const SHELL_OFFLINE_WINDOW_MS = 30 * MS_PER_DAY;

/**
 * The content of a group's `current.json`, with times in epoch milliseconds. `touchVerified`
 * renews `verifiedAt`, while `completedAt` stays at the moment of adoption.
 */
const shellCurrentSchema = z.strictObject({
  buildId: shellBuildIdSchema,
  completedAt: z.number(),
  verifiedAt: z.number(),
});

/**
 * Maps a shell pattern to what is needed to answer with its document. Headers are pairs rather
 * than an object, so a name may occur more than once.
 */
const shellDocumentIndexSchema = z.record(
  z.string(),
  z.strictObject({
    type: z.string(),
    bytes: z.int().check(z.nonnegative()),
    headers: z.array(z.tuple([z.string(), z.string()])),
  }),
);

type ShellCurrent = z.infer<typeof shellCurrentSchema>;
type ShellDocumentIndex = z.infer<typeof shellDocumentIndexSchema>;

/**
 * A document still in memory: `bytes` is its content here, but a length in `StoredAsset` and in
 * the index.
 */
export interface ShellDocument {
  readonly bytes: Uint8Array;
  readonly type: string;
  readonly headers: [name: string, value: string][];
}

export interface StoredAsset {
  readonly file: string;
  readonly type: string;
  readonly bytes: number;
}

export type StoredDocument = StoredAsset & Pick<ShellDocument, "headers">;

/** Shares one load between all callers. A failed load is forgotten, so that the next call reads again. */
function cached<Value>(cache: Map<string, Promise<Value>>, key: string, load: () => Promise<Value>) {
  const known = cache.get(key);
  if (known) return known;
  const loading = load();
  cache.set(key, loading);
  // The identity check protects a newer entry: if `saveCurrent` replaces the promise while an
  // older load is still failing, that failure must not delete the replacement. Callers still see
  // the rejection, as they hold the original promise.
  loading.catch(() => cache.get(key) === loading && cache.delete(key));
  return loading;
}

function checkBuildId(id: string): string {
  if (!isValidShellBuildId(id)) throw new Error("invalid build id");
  return id;
}

/**
 * The web shell on disk. Names from the network reach a path only as a checked build id or as a hash.
 *
 *     builds/<id>/           manifest.json, files/<hash of the key>, COMPLETE
 *     builds/<id>.partial/   the same, while it is being downloaded
 *     groups/<root>/         current.json, docs/<id>/index.json, docs/<id>/<hash of the pattern>
 */
export class ShellStore {
  readonly #volumePath: string;
  readonly #root: string;
  readonly #now: () => number;
  /**
   * A null is cached too, and stands for a group without a current build until `saveCurrent`
   * replaces it.
   */
  readonly #groups = new Map<string, Promise<ShellCurrent | null>>();
  /** Keyed by "<group>/<build id>". */
  readonly #documentIndexes = new Map<string, Promise<ShellDocumentIndex>>();
  /**
   * Keyed by build id. An undefined result is cached as well, so whoever replaces or removes a
   * build folder has to delete its entry.
   */
  readonly #manifests = new Map<string, Promise<ShellManifest | undefined>>();

  constructor(volumePath: string, now = () => Date.now()) {
    this.#volumePath = volumePath;
    this.#root = join(volumePath, STORE_VERSION_DIRECTORY);
    this.#now = now;
  }

  async getVolumePath(): Promise<string> {
    await mkdir(this.#volumePath, { recursive: true });
    return this.#volumePath;
  }

  buildsDirectory(): string {
    return join(this.#root, "builds");
  }

  buildDirectory(id: string): string {
    return join(this.buildsDirectory(), checkBuildId(id));
  }

  /**
   * The suffix is added after the id check. `builds/one.partial` lies beside `builds/one`, so the
   * final rename stays within one parent folder.
   */
  partialDirectory(id: string): string {
    return this.buildDirectory(id) + PARTIAL_BUILD_SUFFIX;
  }

  assetFile(id: string, key: string): string {
    return join(this.buildDirectory(id), ASSETS_DIRECTORY, sha256Hex(key));
  }

  partialAssetFile(id: string, key: string): string {
    return join(this.partialDirectory(id), ASSETS_DIRECTORY, sha256Hex(key));
  }

  groupDirectory(group: ShellGroup): string {
    return join(this.#root, "groups", group);
  }

  documentsDirectory(group: ShellGroup, id: string): string {
    return join(this.groupDirectory(group), "docs", checkBuildId(id));
  }

  loadCurrent(group: ShellGroup): Promise<ShellCurrent | null> {
    return cached(this.#groups, group, async () => {
      const file = join(this.groupDirectory(group), "current.json");
      return (await readJsonValidated(file, shellCurrentSchema)) ?? null;
    });
  }

  /**
   * Memory changes before the write starts, so a `loadCurrent` made meanwhile already gets the new
   * record.
   */
  saveCurrent(group: ShellGroup, current: ShellCurrent): Promise<void> {
    this.#groups.set(group, Promise.resolve(current));
    return writeJsonAtomic(join(this.groupDirectory(group), "current.json"), current);
  }

  /**
   * Callers share the cached object itself. `addDocument` relies on this when it adds entries that
   * `commitDocuments` later writes.
   */
  loadDocumentIndex(group: ShellGroup, id: string): Promise<ShellDocumentIndex> {
    return cached(this.#documentIndexes, `${group}/${id}`, async () => {
      const file = join(this.documentsDirectory(group, id), "index.json");
      return (await readJsonValidated(file, shellDocumentIndexSchema)) ?? {};
    });
  }

  loadManifest(id: string): Promise<ShellManifest | undefined> {
    return cached(this.#manifests, id, async () => {
      const raw = await readJsonValidated(join(this.buildDirectory(id), MANIFEST_FILE), z.unknown());
      return normalizeShellManifest(raw, id);
    });
  }

  /**
   * The id check comes first because `buildDirectory` throws on an invalid id, where this method
   * has to answer false.
   */
  async isBuildComplete(id: string): Promise<boolean> {
    return isValidShellBuildId(id) && pathExists(join(this.buildDirectory(id), COMPLETE_FILE));
  }

  /** Removes a complete build whose manifest is invalid, so that the next warm downloads it again. */
  async loadManifestOrRemoveBuild(id: string): Promise<ShellManifest | undefined> {
    const manifest = await this.loadManifest(id);
    if (manifest) return manifest;
    this.#manifests.delete(id);
    await removeDirectory(this.buildDirectory(id));
    logger.warn("removed a shell build whose manifest was invalid", { buildId: id });
    return undefined;
  }

  /** Never rejects. */
  async servableBuild(group: ShellGroup) {
    // A rejected read skips the removal inside `loadManifestOrRemoveBuild`, so a failing disk
    // costs one answer and not the whole build.
    try {
      const current = await this.loadCurrent(group);
      if (!current || !(await this.isBuildComplete(current.buildId))) return undefined;
      const manifest = await this.loadManifestOrRemoveBuild(current.buildId);
      return manifest && { current, manifest };
    } catch (error) {
      logger.warn("could not read the shell store, keeping it as it is", error);
      return undefined;
    }
  }

  async isCurrentServable(group: ShellGroup): Promise<boolean> {
    return (await this.servableBuild(group)) !== undefined;
  }

  /** Assets have no age limit, because the content under a key never changes. */
  async lookupAsset(group: ShellGroup, key: string): Promise<StoredAsset | undefined> {
    const manifest = (await this.servableBuild(group))?.manifest;
    const type = manifest?.typeByKey.get(key);
    const bytes = manifest?.sizeByKey.get(key);
    if (!manifest || type === undefined || bytes === undefined) return undefined;
    const file = this.assetFile(manifest.buildId, key);
    // The size guards against torn files: if the manifest says 4 bytes and the file holds 2, the
    // asset counts as absent.
    return (await fileSize(file)) === bytes ? { file, type, bytes } : undefined;
  }

  async lookupDocument(group: ShellGroup, path: string): Promise<StoredDocument | undefined> {
    const build = await this.servableBuild(group);
    // At exactly 30 days the difference equals the window and the document is refused; one
    // millisecond earlier it is still served.
    if (!build || this.#now() - build.current.verifiedAt >= SHELL_OFFLINE_WINDOW_MS) return undefined;
    const { buildId, shells } = build.manifest;
    const pattern = matchShell(shells, path);
    return pattern === undefined ? undefined : this.findDocument(group, buildId, pattern);
  }

  /**
   * Applies no age limit and accepts a build that the group does not serve yet, so it also works
   * before adoption.
   */
  async findDocument(group: ShellGroup, id: string, pattern: string): Promise<StoredDocument | undefined> {
    const entry = (await this.loadDocumentIndex(group, id))[pattern];
    if (!entry) return undefined;
    const file = join(this.documentsDirectory(group, id), sha256Hex(pattern));
    return (await fileSize(file)) === entry.bytes ? { ...entry, file } : undefined;
  }

  /** Looks in the partial folder. */
  async hasAssetFile(id: string, key: string, bytes: number): Promise<boolean> {
    return (await fileSize(this.partialAssetFile(id, key))) === bytes;
  }

  /** The document is indexed in memory only, until `commitDocuments`. */
  async addDocument(group: ShellGroup, id: string, pattern: string, document: ShellDocument): Promise<void> {
    const { bytes, type, headers } = document;
    // The file is written first, so a failed write leaves no index entry behind.
    await writeFileAtomic(join(this.documentsDirectory(group, id), sha256Hex(pattern)), bytes);
    (await this.loadDocumentIndex(group, id))[pattern] = { type, bytes: bytes.length, headers };
  }

  async commitDocuments(group: ShellGroup, id: string): Promise<void> {
    const index = await this.loadDocumentIndex(group, id);
    await writeJsonAtomic(join(this.documentsDirectory(group, id), "index.json"), index);
  }

  async touchVerified(group: ShellGroup, id: string): Promise<void> {
    const current = await this.loadCurrent(group);
    if (current?.buildId === id) await this.saveCurrent(group, { ...current, verifiedAt: this.#now() });
  }

  /**
   * Does not check that the build is complete, so call it after `completeBuild` and
   * `commitDocuments`.
   */
  async adoptBuild(group: ShellGroup, id: string): Promise<void> {
    const now = this.#now();
    await this.saveCurrent(group, { buildId: checkBuildId(id), completedAt: now, verifiedAt: now });
  }

  /** Saves the manifest, as it was received, in the partial folder. */
  async beginBuild(id: string, rawManifest: unknown): Promise<void> {
    await writeJsonAtomic(join(this.partialDirectory(id), MANIFEST_FILE), rawManifest);
  }

  async completeBuild(id: string): Promise<void> {
    const partial = this.partialDirectory(id);
    const assets = join(partial, ASSETS_DIRECTORY);
    for (const { name } of await listDirectory(assets)) {
      // Anything else is a temporary file that an interrupted write left behind.
      if (!ASSET_FILE_NAME.test(name)) await removeDirectory(join(assets, name));
    }
    // The marker is written while the folder is still partial, so the rename publishes it together
    // with the files it vouches for.
    await writeFileAtomic(join(partial, COMPLETE_FILE), "");
    // A folder cannot be renamed onto one that has content, so a leftover under the same id has to
    // go first.
    await removeDirectory(this.buildDirectory(id));
    await renameWithRetry(partial, this.buildDirectory(id));
    this.#manifests.delete(id);
  }

  /** Removes every build that no group serves, except `keepId` and its partial folder. */
  async prune(keepId?: string): Promise<void> {
    // A group without a build adds undefined to the set, which matches no folder name. With
    // `keepId` "two", both `two` and `two.partial` stay, but an abandoned `one.partial` goes.
    const kept = new Set<string | undefined>(keepId ? [keepId, keepId + PARTIAL_BUILD_SUFFIX] : []);
    for (const group of SHELL_GROUP_ROOTS) kept.add(await this.pruneGroupDocuments(group));
    for (const entry of await listDirectory(this.buildsDirectory())) {
      if (!entry.isDirectory() || kept.has(entry.name)) continue;
      await removeDirectory(join(this.buildsDirectory(), entry.name));
      this.#manifests.delete(entry.name);
    }
  }

  /** Removes the group's documents of other builds than the one it serves, and returns that build's id. */
  async pruneGroupDocuments(group: ShellGroup): Promise<string | undefined> {
    const servedId = (await this.loadCurrent(group))?.buildId;
    const documents = join(this.groupDirectory(group), "docs");
    for (const key of this.#documentIndexes.keys()) {
      const [owner, id] = key.split("/");
      if (owner === group && id !== servedId) this.#documentIndexes.delete(key);
    }
    for (const { name } of await listDirectory(documents)) {
      // Without a current build `servedId` is undefined and all the group's document folders go.
      // `keepId` does not protect documents either, so do not prune between `addDocument` and
      // `adoptBuild`.
      if (name !== servedId) await removeDirectory(join(documents, name));
    }
    return servedId;
  }
}

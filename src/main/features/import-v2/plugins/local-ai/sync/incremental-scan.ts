import { hasErrorCode } from "../../../../../libs/has-error-code.ts";
import type { CancellationToken } from "../../../framework/cancellation-token.ts";
import { ImportError, ImportErrorCode } from "../../../framework/import-error.ts";
import type { TempDbBlock } from "../../../framework/temp-db-block.ts";
import { buildLocalAiRemovedContainerBlock } from "../blocks/container-blocks.ts";
import { moveTempDbBlock, toHashedTempDbBlock } from "../blocks/local-ai-blocks.ts";
import { buildLocalAiRemovedContainerSourceUid } from "../blocks/source-uids.ts";
import { isLocalAiFamily, type LocalAiFamily } from "../local-ai-families.ts";
import type { LocalAiInventoryRow } from "./source-inventory-store.ts";
import type { LocalAiSyncSurface } from "./sync-surface.ts";

/** A log as the walk through the assistant's home has found it. */
export interface LocalAiScanFile {
  readonly normalizedRelativePath: string;
  readonly fileId: string | null;
  readonly sizeBytes: number | null;
  readonly mtimeMs: number | null;
  readonly family: LocalAiFamily;
  readonly artifactKind: string;
}

export interface LocalAiScanCounts {
  scanned: number;
  /** Taken from the cache. */
  skipped: number;
  parsed: number;
  newFiles: number;
  changed: number;
  reprocessed: number;
  failed: number;
  deleted: number;
  emittedBlocks: number;
}

export interface LocalAiVersions {
  readonly parserVersion: number;
  readonly projectionPolicyVersion: string;
}

export type LocalAiClassification = "new" | "changed" | "unchanged" | "reprocess" | "missing";

type Prior = Pick<
  LocalAiInventoryRow,
  "size_bytes" | "mtime_ms" | "content_hash" | "parser_version" | "projection_policy_version"
>;

interface Observation {
  readonly sizeBytes: number | null;
  readonly mtimeMs: number | null;
  readonly contentHash?: string | null | undefined;
}

export interface LocalAiScanOptions
  extends Pick<LocalAiSyncSurface, "inventory" | "skeleton" | "datastoreGuid" | "isUpdate"> {
  readonly files: readonly LocalAiScanFile[];
  readonly checkpoint?: LocalAiSyncSurface["checkpoint"];
  readonly keptUntil?: LocalAiSyncSurface["keptUntil"];
  readonly versions: LocalAiVersions;
  readonly forceFullRescan?: boolean;
  /** False when some folder could not be read, so that nobody knows whether a file is gone. */
  readonly sourceReliable?: boolean;
  readonly observeFile?: (file: LocalAiScanFile) => Promise<string | undefined>;
  /** Answers the names of the file's topmost blocks. They must not be taken by another file. */
  readonly parseFile: (
    file: LocalAiScanFile,
    append: (rows: readonly TempDbBlock[]) => void,
    isTaken: (uid: string) => boolean,
  ) => Promise<readonly string[]>;
  readonly emit: (rows: readonly TempDbBlock[]) => Promise<void>;
  /** Told of the topmost blocks of a file that was only read again, since it can be read better now. */
  readonly onSameFile?: (uidRoots: readonly string[]) => void;
  readonly onFileHandled?: () => void;
  readonly onFileFailed?: (file: LocalAiScanFile, error: unknown) => void;
  /** Keeps what was read of files that are gone. */
  readonly tombstone?: {
    readonly pluginId: string;
    readonly onTombstone: (relativePath: string, uidRoots: readonly string[]) => void;
  };
  readonly cancellation?: CancellationToken;
}

/** Whether a file must be read again. What is unknown never counts as unchanged. */
export function classifyLocalAiInventoryFile(
  prior: Prior | undefined,
  observed: Observation | undefined,
  { parserVersion, projectionPolicyVersion }: LocalAiVersions,
): LocalAiClassification {
  if (!observed) return "missing";
  if (!prior) return "new";
  if (prior.parser_version !== parserVersion || prior.projection_policy_version !== projectionPolicyVersion) {
    return "reprocess";
  }
  return isSameFile(prior, observed) ? "unchanged" : "changed";
}

function isSameFile(prior: Prior, { contentHash, sizeBytes, mtimeMs }: Observation): boolean {
  if (contentHash && prior.content_hash) return contentHash === prior.content_hash;
  return prior.size_bytes === (sizeBytes ?? 0) && prior.mtime_ms === (mtimeMs ?? 0);
}

/**
 * Brings the conversations of a datastore up to date. All their blocks are emitted each time, since what is missing would
 * be deleted, but only files that have changed are read.
 */
export async function runLocalAiIncrementalScan(options: LocalAiScanOptions): Promise<LocalAiScanCounts> {
  return new IncrementalScan(options).run();
}

class IncrementalScan {
  readonly #options: LocalAiScanOptions;
  readonly #counts: LocalAiScanCounts = {
    scanned: 0,
    skipped: 0,
    parsed: 0,
    newFiles: 0,
    changed: 0,
    reprocessed: 0,
    failed: 0,
    deleted: 0,
    emittedBlocks: 0,
  };
  readonly #seenPaths: ReadonlySet<string>;
  readonly #emittedRoots = new Set<string>();
  /** Which file has which name. */
  readonly #owners = new Map<string, string>();
  readonly #emittedContainers = new Set<LocalAiFamily>();

  constructor(options: LocalAiScanOptions) {
    this.#options = options;
    this.#seenPaths = new Set(options.files.map(({ normalizedRelativePath }) => normalizedRelativePath));
  }

  async run(): Promise<LocalAiScanCounts> {
    const { files, inventory, checkpoint, datastoreGuid, cancellation } = this.#options;
    checkpoint?.begin(datastoreGuid);
    const { gone = [], present = [] } = Object.groupBy(inventory.listByDatastore(datastoreGuid), (row) =>
      this.#seenPaths.has(row.normalized_relative_path) ? "present" : "gone",
    );
    for (const row of [...gone, ...present]) this.#claim(row.normalized_relative_path, rootsOf(row));
    for (const file of files) {
      cancellation?.throwIfCancelled();
      this.#counts.scanned += 1;
      await this.#scanFile(file);
      checkpoint?.recordProgress(datastoreGuid, file.normalizedRelativePath);
      this.#options.onFileHandled?.();
    }
    for (const row of inventory.listByDatastore(datastoreGuid)) {
      if (this.#seenPaths.has(row.normalized_relative_path)) continue;
      cancellation?.throwIfCancelled();
      await this.#handleVanished(row);
    }
    checkpoint?.complete(datastoreGuid);
    return this.#counts;
  }

  async #scanFile(file: LocalAiScanFile): Promise<void> {
    const {
      inventory,
      datastoreGuid,
      versions,
      isUpdate,
      forceFullRescan = false,
      observeFile,
    } = this.#options;
    const path = file.normalizedRelativePath;
    const prior = inventory.get(datastoreGuid, path);
    const contentHash = await observeFile?.(file);
    const classification = forceFullRescan
      ? "changed"
      : classifyLocalAiInventoryFile(prior, { ...file, contentHash }, versions);
    const mayReplay = classification === "unchanged" && isUpdate;
    if (mayReplay && (await this.#replay(path)) > 0) {
      this.#counts.skipped += 1;
      inventory.setStatus(datastoreGuid, path, "unchanged");
      this.#noteRoots(rootsOf(prior));
      return;
    }
    try {
      await this.#parse(file, contentHash, prior);
    } catch (error) {
      if (this.#endsImport(error)) throw error;
      inventory.recordFailure(datastoreGuid, path, classifyFailureCode(error));
      this.#options.onFileFailed?.(file, error);
      this.#counts.failed += 1;
      if ((await this.#replay(path)) > 0) this.#noteRoots(rootsOf(prior));
      return;
    }
    this.#counts.parsed += 1;
    if (classification === "new") this.#counts.newFiles += 1;
    else if (classification === "reprocess") this.#counts.reprocessed += 1;
    else this.#counts.changed += 1;
  }

  async #parse(
    file: LocalAiScanFile,
    contentHash: string | undefined,
    prior: LocalAiInventoryRow | undefined,
  ): Promise<void> {
    const { inventory, skeleton, datastoreGuid, versions, parseFile, emit } = this.#options;
    const { normalizedRelativePath: path, fileId, sizeBytes, mtimeMs, family, artifactKind } = file;
    const rows: TempDbBlock[] = [];
    const uidRoots = await parseFile(
      file,
      (blocks) => {
        for (const block of blocks) rows.push(block);
      },
      (uid) => {
        const owner = this.#owners.get(uid) ?? path;
        // Only a new file can be one that is gone, under another path. A copy stays a copy.
        return owner !== path && (this.#seenPaths.has(owner) || rootsOf(prior).length > 0);
      },
    );
    // Before they are emitted: if this fails, the earlier ones take their place.
    skeleton.replaceForFile(datastoreGuid, path, rows);
    await emit(rows);
    this.#counts.emittedBlocks += rows.length;
    this.#noteRoots(uidRoots);
    this.#claim(path, uidRoots);
    if (this.#isInVault(prior) && isSameFile(prior, { ...file, contentHash })) {
      this.#options.onSameFile?.(uidRoots);
    }
    inventory.recordSuccess({
      datastoreGuid,
      normalizedRelativePath: path,
      fileId,
      sizeBytes,
      mtimeMs,
      contentHash: contentHash ?? null,
      ...versions,
      family,
      artifactKind,
      uidRoots,
      status: "imported",
    });
  }

  /** Whether the vault has the file as the inventory knows it, and among those that are there. */
  #isInVault(prior: LocalAiInventoryRow | undefined): prior is LocalAiInventoryRow {
    const { keptUntil = 0 } = this.#options;
    if (!prior?.last_success_ms || prior.last_success_ms > keptUntil) return false;
    return prior.status !== "tombstoned" && prior.status !== "missing";
  }

  /** Answers how many blocks the cache had. */
  async #replay(path: string, change?: (block: TempDbBlock) => TempDbBlock): Promise<number> {
    const { skeleton, datastoreGuid, emit } = this.#options;
    let count = 0;
    for (const page of skeleton.pagesForFile(datastoreGuid, path)) {
      await emit(change ? page.map(change) : page);
      count += page.length;
    }
    this.#counts.emittedBlocks += count;
    return count;
  }

  async #handleVanished(row: LocalAiInventoryRow): Promise<void> {
    const { inventory, skeleton, datastoreGuid, sourceReliable = true, tombstone } = this.#options;
    const { normalized_relative_path: path, status } = row;
    const uidRoots = rootsOf(row);
    if (tombstone && uidRoots.length > 0 && uidRoots.every((uid) => this.#emittedRoots.has(uid))) {
      // It has only moved.
      skeleton.removeForFile(datastoreGuid, path);
      inventory.remove(datastoreGuid, path);
      return;
    }
    const hasBlocks = tombstone !== undefined && skeleton.countForFile(datastoreGuid, path) > 0;
    if (!hasBlocks) {
      if (status === "missing" || (!tombstone && status === "tombstoned")) return;
      inventory.setStatus(datastoreGuid, path, "missing");
      this.#counts.deleted += 1;
      return;
    }
    this.#noteRoots(uidRoots);
    if (!sourceReliable && status !== "tombstoned") {
      await this.#replay(path);
      return;
    }
    await this.#emitRemoved(row, uidRoots, tombstone.pluginId);
    if (status !== "tombstoned") {
      this.#counts.deleted += 1;
      tombstone.onTombstone(path, uidRoots);
    }
    inventory.setStatus(datastoreGuid, path, "tombstoned");
  }

  async #emitRemoved(row: LocalAiInventoryRow, uidRoots: readonly string[], pluginId: string): Promise<void> {
    const family = isLocalAiFamily(row.family) ? row.family : "conversations";
    if (!this.#emittedContainers.has(family)) {
      await this.#options.emit([toHashedTempDbBlock(buildLocalAiRemovedContainerBlock(pluginId, family))]);
      this.#emittedContainers.add(family);
    }
    const container = buildLocalAiRemovedContainerSourceUid(pluginId, family);
    await this.#replay(row.normalized_relative_path, (block) =>
      uidRoots.includes(block.source_uid) ? moveTempDbBlock(block, container) : block,
    );
  }

  #noteRoots(uidRoots: readonly string[]): void {
    for (const uid of uidRoots) this.#emittedRoots.add(uid);
  }

  #claim(path: string, uidRoots: readonly string[]): void {
    for (const uid of uidRoots) this.#owners.set(uid, path);
  }

  /** Whether it is no fault of the file. */
  #endsImport(error: unknown): boolean {
    if (this.#options.cancellation?.cancelled) return true;
    if (error instanceof ImportError && error.code === ImportErrorCode.CANCELLED) return true;
    return (
      hasErrorCode(error, "ENOSPC", "EDQUOT", "SQLITE_FULL") ||
      classifyFailureCode(error).startsWith("SQLITE_IOERR")
    );
  }
}

function classifyFailureCode(error: unknown): string {
  if (!(error instanceof Error)) return "UNKNOWN";
  return "code" in error && typeof error.code === "string" ? error.code : error.name;
}

function rootsOf(row: Pick<LocalAiInventoryRow, "uid_roots"> | undefined): readonly string[] {
  return JSON.parse(row?.uid_roots ?? "[]");
}

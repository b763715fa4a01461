/*
 * Writes a resolved selection as one folder: an export in Markdown for each datastore, and a JSON
 * manifest beside them. `run` finds the partitions and begins the staging, `#fill` exports them
 * one after another and commits, and `#export` deals with a single datastore. Errors from the
 * filling travel up to `run`, the one place that cleans up the staging folder. Progress flows the
 * other way from each export to the caller, weighted by the size of its partition.
 */
import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import type { SourceAccounting } from "../../../../../shared/context-packages/source-inventory.ts";
import type { ExportOptions } from "../../../../../shared/exports/export-options.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { createStageLogger } from "../../../features/import-v2/pipeline/create-stage-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ExportService } from "../../export/export-service.ts";
import { nameChosenFolder } from "../../export/name-chosen-folder.ts";
import { packageFolderName } from "../../export/packaging/package-folder.ts";
import { NOTHING_TO_EXPORT, nothingToExport } from "../../export/pipeline/export-error.ts";
import type { ExportInput } from "../../export/pipeline/export-input.ts";
import type { RunningExport } from "../../export/runs/running-exports.ts";
import type { ResolvedSourceSet } from "../../source-selection/resolved-source-set.ts";
import type { VaultQueryThreads } from "../../vault-query/vault-query-threads.ts";
import type { MaterializeFolderWriter, SnapshotStaging } from "./materialize-folder-writer.ts";
import type { SnapshotPartition, WrittenPartition } from "./materialize-queries.ts";
import type { SelectionIdentity } from "./selection-identity.ts";

export interface MaterializeRequest {
  readonly outputPath: string;
  readonly options?: Pick<ExportOptions, "documentPer" | "markdownProjection">;
  readonly actorId: string;
  readonly resolvedSet: ResolvedSourceSet;
  readonly identity: SelectionIdentity;
  /** Gets to know the sources. */
  readonly running: RunningExport;
  /** Hears how much is written, from 0 to 100. */
  readonly onProgress: (percent: number) => void;
  /**
   * Stops the export at hand and keeps the next from starting. Once the folder is committed it has
   * no effect.
   */
  readonly signal?: AbortSignal | undefined;
}

export interface MaterializedSelection {
  readonly folderPath: string;
  readonly manifestPath: string;
  readonly blockCount: number;
  readonly documentCount: number;
  /**
   * Taken from the accounting of the resolved sources, not counted while writing.
   */
  readonly tombstoneCount: number;
  /**
   * Counts the datastores that were written, without those that turned out to have nothing to
   * export.
   */
  readonly datastoreCount: number;
  /** What could not be written although the rest was. */
  readonly missingDocuments: number;
  /** Pictures and files that documents show. */
  readonly missingFiles: number;
  readonly accounting: SourceAccounting;
  readonly materializedAt: string;
}

interface MaterializeRunnerParts {
  readonly openVault: (vaultId: string) => Promise<UserVault>;
  readonly threads: Pick<VaultQueryThreads, "read">;
  readonly appVersion: string;
  readonly logger: NamedLogger;
  readonly folderWriter: MaterializeFolderWriter;
}

/**
 * Must match the folder writer's pattern for plain file names, or `writeStaged` throws.
 */
const MANIFEST_FILENAME = "_snapshot.json";

/** Writes a selection as a folder: one export for each datastore, and a manifest of what was picked. */
export class MaterializeRunner {
  readonly #parts: MaterializeRunnerParts;
  readonly #writer: MaterializeFolderWriter;

  constructor(parts: MaterializeRunnerParts) {
    this.#parts = parts;
    this.#writer = parts.folderWriter;
  }

  /** Fails with the reason, and then leaves nothing behind. */
  async run(vaultId: string, request: MaterializeRequest): Promise<MaterializedSelection> {
    const vault = await this.#parts.openVault(vaultId);
    const { outputPath, resolvedSet, identity, running } = request;
    const { inventoryJson } = resolvedSet;
    const { threads } = this.#parts;
    const partitions = await threads.read(vault.user, vault.id, "snapshotPartitions", inventoryJson);
    // Changes the caller's own record. Until this line the running export is known by the
    // selection's name only, not by its datastores.
    running.sources = partitions;
    // Taken once, so that the folder name, the manifest and the result agree.
    const materializedAt = new Date().toISOString();
    const begun = await this.#writer.beginStaging(outputPath, nameFolder(identity.name, materializedAt));
    if (!begun.ok) {
      const { reason, message } = begun;
      this.#parts.logger.error("materialize: destination rejected — aborting", { vaultId, reason });
      // Thrown outside the `try` below, as there is no staging folder to clean up yet.
      throw new Error(message);
    }
    try {
      // The `await` is needed: without it a rejection would bypass this `catch`, and the staging
      // folder would stay.
      return await this.#fill(begun.staging, { ...request, vault, partitions, materializedAt });
    } catch (error) {
      const details = { vaultId, identityKind: identity.kind, error };
      this.#parts.logger.error("materialize: staged write failed — aborting", details);
      await this.#writer.cleanup(begun.staging);
      // A wrapping error, such as those of `writeStaged`, gives way to its cause. An error without
      // a cause, or a thrown value that is no `Error`, stands for itself.
      const { cause = error } = error instanceof Error ? error : {};
      throw new Error(nameChosenFolder(messageOf(cause), outputPath, begun.staging.tempDir), { cause });
    }
  }

  async #fill(
    staging: SnapshotStaging,
    run: MaterializeRequest & {
      readonly vault: UserVault;
      readonly partitions: readonly SnapshotPartition[];
      readonly materializedAt: string;
    },
  ): Promise<MaterializedSelection> {
    const { vault, identity, actorId, materializedAt, signal } = run;
    // `projectionSources` has no place in the manifest, so it is dropped before the rest goes to
    // the query thread.
    const { projectionSources: _, ...sources } = run.resolvedSet;
    const partitions: WrittenPartition[] = [];
    // The 1 prevents a division by zero when there are no partitions or all of them are empty.
    const total = run.partitions.reduce((sum, { size }) => sum + size, 0) || 1;
    let done = 0;
    for (const partition of run.partitions) {
      signal?.throwIfAborted();
      const { size } = partition;
      // With sizes 30 and 10, the second partition at 50 percent gives (100 * 30 + 50 * 10) / 40 =
      // 87.5, so the told number goes on from where the first one ended.
      const onProgress = (percent: number) => run.onProgress((100 * done + percent * size) / total);
      const written = await this.#export({ ...run, onProgress }, partition, staging);
      if (written) partitions.push(written);
      // Added even if nothing was written, so that the partitions after it start from their proper
      // share.
      done += size;
    }
    // Otherwise a folder with nothing but a manifest would be committed. `run` catches this and
    // removes the staging folder.
    if (partitions.length === 0) throw nothingToExport();
    const parts = { identity, materializedAt, actorId, partitions, sources };
    // Has to follow the exports, since the manifest lists the folders and counts that only they
    // yield.
    const manifest = await this.#parts.threads.read(vault.user, vault.id, "snapshotManifest", parts);
    await this.#writer.writeStaged(staging, MANIFEST_FILENAME, manifest);
    // The last point at which an abort can still be heeded, because the commit makes the folder
    // visible under its final name.
    signal?.throwIfAborted();
    const folderPath = await this.#writer.commit(staging);
    const { sourceAccounting: accounting } = sources;
    const result = {
      folderPath,
      manifestPath: join(folderPath, MANIFEST_FILENAME),
      blockCount: partitions.reduce((total, { blockCount }) => total + blockCount, 0),
      documentCount: partitions.reduce((total, { documentCount }) => total + documentCount, 0),
      missingDocuments: partitions.reduce((total, { missingDocuments }) => total + missingDocuments, 0),
      missingFiles: partitions.reduce((total, { missingFiles }) => total + missingFiles, 0),
      tombstoneCount: accounting.tombstoned,
      datastoreCount: partitions.length,
      accounting,
      materializedAt,
    };
    this.#parts.logger.info("materialize: snapshot written", { vaultId: vault.id, ...result });
    return result;
  }

  /** Nothing for a datastore of which nothing can be written: its entries may have gone meanwhile. */
  async #export(
    { vault, options, signal, onProgress }: MaterializeRequest & { readonly vault: UserVault },
    { blockIds, size: _, ...datastore }: SnapshotPartition,
    { tempDir: stagingDir, targetDir }: SnapshotStaging,
  ): Promise<WrittenPartition | undefined> {
    const { datastoreGuid, datastoreName } = datastore;
    // Each partition gets a service of its own, which ties the progress callback to that
    // partition's share.
    const service = new ExportService({
      dbPath: vault.databasePath,
      vaultPath: vault.path,
      vaultId: vault.id,
      tempDir: join(tmpdir(), "kestrune-exports"),
      appVersion: this.#parts.appVersion,
      createLogger: () => createStageLogger(this.#parts.logger, "export"),
      onProgress: (_exportId, percent) => onProgress(percent),
    });
    // Names this one partition's run, so that `cancel` reaches it. It is not the id under which
    // the caller hears of progress.
    const exportId = randomUUID();
    const cancel = () => service.cancel(exportId);
    // Nothing is awaited between the loop's `throwIfAborted` and this line, so an abort cannot
    // fall between them and go unheard.
    signal?.addEventListener("abort", cancel);
    // The files go to the staging folder, while `movesTo` tells the export where they will lie in
    // the end, which its own manifest records. Picked blocks keep the order of the selection, and
    // those that have vanished or moved to another datastore since are skipped instead of failing
    // the export.
    const input: ExportInput = {
      caller: { type: "internal", reason: "export.materialize" },
      datastoreId: datastoreGuid,
      datastoreName,
      targetFormat: "markdown",
      outputPath: stagingDir,
      movesTo: targetDir,
      options: { includeMetadata: true, ...options },
      selection: blockIds
        ? {
            type: "block-ids",
            blockIds,
            onMissing: "skip",
            onCrossDatastoreBlock: "skip",
            order: { by: "input", direction: "asc" },
          }
        : { type: "datastore" },
    };
    const result = await service.export(input, { exportId });
    signal?.removeEventListener("abort", cancel);
    const [error] = result.errors;
    // No failure for a single datastore: `#fill` leaves it out and only fails if no partition is
    // left.
    if (!result.success && error?.code === NOTHING_TO_EXPORT) return undefined;
    if (!result.success) throw new Error(error?.message ?? "The export failed");
    const { totalBlocks: blockCount, filesCreated: documentCount } = result.statistics;
    const { missingDocuments, missingFiles } = result.statistics;
    // Relative to the staging folder, so that it still holds after the rename.
    const folder = relative(stagingDir, result.outputPath);
    return { ...datastore, folder, blockCount, documentCount, missingDocuments, missingFiles };
  }
}

/**
 * Runs of dots become an ellipsis because `beginStaging` refuses names with two dots in a row. The
 * first ten characters of the timestamp are the day, in UTC.
 */
const nameFolder = (name: string, materializedAt: string) =>
  packageFolderName(`${name.replace(/\.{2,}/g, "…")} ${materializedAt.slice(0, 10)}`);

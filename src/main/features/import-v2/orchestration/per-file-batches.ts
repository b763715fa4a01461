import { randomUUID } from "node:crypto";
import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput, ImportSourceFile } from "../../../../../shared/imports/import-input.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { ActiveImport } from "./active-import.ts";
import { accept, type ImportDispatcher } from "./import-dispatcher.ts";

interface PerFileBatch {
  /** In the order of their files. */
  readonly unfinished: Set<string>;
  readonly totalFiles: number;
  completedCount: number;
  failedCount: number;
  /** What was asked for, of all its files together. */
  readonly input: ActiveImport["input"];
}

/**
 * Imports several files, each into a datastore of its own. All are queued at once, so that whoever asks what is still to
 * come, such as the next start after a crash, hears of every file. Into one vault they go one after another all the same.
 */
export class PerFileBatches {
  readonly #logger: NamedLogger;
  readonly #dispatcher: Pick<ImportDispatcher, "dispatchSingleImport">;
  readonly #pendingBatches = new Map<string, PerFileBatch>();
  readonly #childToBatchId = new Map<string, string>();

  constructor(logger: NamedLogger, dispatcher: Pick<ImportDispatcher, "dispatchSingleImport">) {
    this.#logger = logger;
    this.#dispatcher = dispatcher;
  }

  start(
    batchId: string,
    input: ActiveImport["input"],
    files: readonly ImportSourceFile[],
  ): ImportAcknowledgment {
    const { datasourceName } = input;
    const totalFiles = files.length;
    const batch = { unfinished: new Set<string>(), totalFiles, completedCount: 0, failedCount: 0, input };
    this.#pendingBatches.set(batchId, batch);
    const details = { batchId, totalFiles, datasourceName };
    this.#logger.info("Per-file batch import: starting sequential dispatch", details);
    for (const [batchIndex, file] of files.entries()) {
      const child = createChildInput(input, file, { batchId, batchIndex, batchTotal: totalFiles });
      const refusal = this.#dispatch(batchId, batch, child);
      if (refusal === undefined) continue;
      if (batchIndex === 0) {
        this.#pendingBatches.delete(batchId);
        return { accepted: false, importId: batchId, message: `Batch import failed to start: ${refusal}` };
      }
      countChild(batch, true);
    }
    return accept(batchId, `Started per-file batch import (1 of ${totalFiles})`);
  }

  /** To be called when an import has ended, whether or not it belongs to a batch. */
  noteEnd(childImportId: string, hasFailed: boolean): void {
    const batchId = this.#childToBatchId.get(childImportId);
    this.#childToBatchId.delete(childImportId);
    const batch = batchId === undefined ? undefined : this.#pendingBatches.get(batchId);
    if (batchId === undefined || !batch) return;
    batch.unfinished.delete(childImportId);
    countChild(batch, hasFailed);
    const { unfinished, totalFiles, completedCount, failedCount, input } = batch;
    const [importId] = unfinished;
    if (importId !== undefined) {
      const progress = `${completedCount + 1} of ${totalFiles}`;
      this.#logger.info("Per-file batch import: advancing to next file", { batchId, importId, progress });
      return;
    }
    this.#pendingBatches.delete(batchId);
    this.#logger.info("Per-file batch import: complete", {
      batchId,
      datasourceName: input.datasourceName,
      totalFiles,
      completedCount,
      failedCount,
      successCount: completedCount - failedCount,
    });
  }

  findInput(batchId: string): ActiveImport["input"] | undefined {
    return this.#pendingBatches.get(batchId)?.input;
  }

  /** The imports of a batch that wait or run, in their order. */
  listUnfinished(batchId: string): readonly string[] {
    return [...(this.#pendingBatches.get(batchId)?.unfinished ?? [])];
  }

  abandonAll(): void {
    for (const [batchId, { totalFiles, completedCount, unfinished }] of this.#pendingBatches) {
      const details = { batchId, totalFiles, completedCount, remainingFiles: unfinished.size };
      this.#logger.warn("Per-file batch import: abandoned during shutdown", details);
    }
    this.#pendingBatches.clear();
    this.#childToBatchId.clear();
  }

  /** Gives the reason if the import is refused. */
  #dispatch(batchId: string, batch: PerFileBatch, input: ActiveImport["input"]): string | undefined {
    const importId = randomUUID();
    batch.unfinished.add(importId);
    this.#childToBatchId.set(importId, batchId);
    const answer = this.#dispatcher.dispatchSingleImport(importId, input);
    if (answer.accepted) return undefined;
    batch.unfinished.delete(importId);
    this.#childToBatchId.delete(importId);
    const details = { batchId, importId, reason: answer.message };
    this.#logger.warn("Per-file batch import: child dispatch failed, skipping", details);
    return answer.message;
  }
}

function countChild(batch: PerFileBatch, hasFailed: boolean): void {
  batch.completedCount += 1;
  if (hasFailed) batch.failedCount += 1;
}

function createChildInput(
  parent: ActiveImport["input"],
  { path, name, size, mimeType }: ImportSourceFile,
  place: { readonly batchId: string; readonly batchIndex: number; readonly batchTotal: number },
): ActiveImport["input"] {
  const { perFileNames, datastoreMode: _, metadata, ...shared } = parent;
  return {
    ...shared,
    datastoreName: perFileNames?.[place.batchIndex] ?? name,
    source: { type: "file", path, name, size, ...(mimeType && { mimeType }) },
    metadata: { ...metadata, ...place },
  };
}

/** Why the files can't each get a datastore of their own. */
export function findBatchObstacle(
  { datastoreId, forceReparse, perFileNames = [] }: ImportInput,
  files: readonly ImportSourceFile[],
): string | undefined {
  if (datastoreId) return "Per-file datastore mode is only supported for new imports, not updates.";
  if (forceReparse) return "Per-file datastore mode is not compatible with reparse mode.";
  if (files.length === 0) return "Per-file batch import requires at least one file.";
  if (perFileNames.length !== files.length) {
    return `perFileNames length (${perFileNames.length}) does not match files count (${files.length}).`;
  }
  return undefined;
}

import { randomUUID } from "node:crypto";
import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput, ImportSourceFile } from "../../../../../shared/imports/import-input.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { ActiveImport } from "./active-import.ts";
import { accept, type ImportDispatcher } from "./import-dispatcher.ts";
import { inSlices } from "./in-slices.ts";

interface PerFileBatch {
  /** What was asked for, of all its files together. */
  readonly input: ActiveImport["input"];
  readonly files: readonly ImportSourceFile[];
  /** Those of the files that were queued, in their order. Null for one that was refused. */
  readonly importIds: (string | null)[];
  readonly unfinished: Set<string>;
  /** Queues the next file with each step. */
  readonly queueing: Generator<void>;
  refusal: string | undefined;
  completedCount: number;
  failedCount: number;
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

  /** Answers when all files are queued. */
  async start(
    batchId: string,
    input: ActiveImport["input"],
    files: readonly ImportSourceFile[],
  ): Promise<ImportAcknowledgment> {
    const batch: PerFileBatch = {
      input,
      files,
      importIds: [],
      unfinished: new Set(),
      queueing: this.#queueFiles(batchId),
      refusal: undefined,
      completedCount: 0,
      failedCount: 0,
    };
    this.#pendingBatches.set(batchId, batch);
    const totalFiles = files.length;
    const details = { batchId, totalFiles, datasourceName: input.datasourceName };
    this.#logger.info("Per-file batch import: starting sequential dispatch", details);
    await inSlices(batch.queueing);
    const { importIds, refusal } = batch;
    // One whose first file is refused has none that waits.
    if (importIds[0] === null) {
      return { accepted: false, importId: batchId, message: `Batch import failed to start: ${refusal}` };
    }
    return { ...accept(batchId, `Started per-file batch import (1 of ${totalFiles})`), importIds };
  }

  /** To be called when an import has ended, whether or not it belongs to a batch. */
  noteEnd(childImportId: string, hasFailed: boolean): void {
    const batchId = this.#childToBatchId.get(childImportId);
    this.#childToBatchId.delete(childImportId);
    const batch = batchId === undefined ? undefined : this.#pendingBatches.get(batchId);
    if (batchId === undefined || !batch) return;
    batch.unfinished.delete(childImportId);
    this.#countEnd(batchId, batch, hasFailed);
    const [importId] = batch.unfinished;
    if (importId === undefined) return;
    const progress = `${batch.completedCount + 1} of ${batch.files.length}`;
    this.#logger.info("Per-file batch import: advancing to next file", { batchId, importId, progress });
  }

  findInput(batchId: string): ActiveImport["input"] | undefined {
    return this.#pendingBatches.get(batchId)?.input;
  }

  /** The imports of a batch that wait or run, in their order. */
  listUnfinished(batchId: string): readonly string[] {
    return [...(this.#pendingBatches.get(batchId)?.unfinished ?? [])];
  }

  /** Leaves out the files that aren't queued yet, of all batches that nobody wants any more. */
  stopQueueing(isUnwanted: (batchId: string, input: ActiveImport["input"]) => boolean): void {
    for (const [batchId, batch] of [...this.#pendingBatches]) {
      if (!isUnwanted(batchId, batch.input)) continue;
      batch.queueing.return(undefined);
      const left = batch.files.length - batch.importIds.length;
      for (let count = 0; count < left; count += 1) this.#countEnd(batchId, batch, true);
    }
  }

  /** For the next start, which is to know of every file. */
  queueRest(): void {
    for (const { queueing } of [...this.#pendingBatches.values()]) for (const _ of queueing);
  }

  abandonAll(): void {
    for (const [batchId, { files, completedCount, unfinished }] of this.#pendingBatches) {
      const details = { batchId, totalFiles: files.length, completedCount, remainingFiles: unfinished.size };
      this.#logger.warn("Per-file batch import: abandoned during shutdown", details);
    }
    this.#pendingBatches.clear();
    this.#childToBatchId.clear();
  }

  *#queueFiles(batchId: string): Generator<void> {
    const batch = this.#pendingBatches.get(batchId)!;
    const { input, files, importIds } = batch;
    for (const [batchIndex, file] of files.entries()) {
      const child = createChildInput(input, file, { batchId, batchIndex, batchTotal: files.length });
      const importId = this.#dispatch(batchId, batch, child);
      importIds.push(importId);
      if (importId === null && batchIndex === 0) {
        this.#pendingBatches.delete(batchId);
        return;
      }
      if (importId === null) this.#countEnd(batchId, batch, true);
      yield;
    }
  }

  /** Gives the import's id unless it is refused. */
  #dispatch(batchId: string, batch: PerFileBatch, input: ActiveImport["input"]): string | null {
    const importId = randomUUID();
    batch.unfinished.add(importId);
    this.#childToBatchId.set(importId, batchId);
    const answer = this.#dispatcher.dispatchSingleImport(importId, input);
    if (answer.accepted) return importId;
    batch.unfinished.delete(importId);
    this.#childToBatchId.delete(importId);
    batch.refusal = answer.message;
    const details = { batchId, importId, reason: answer.message };
    this.#logger.warn("Per-file batch import: child dispatch failed, skipping", details);
    return null;
  }

  #countEnd(batchId: string, batch: PerFileBatch, hasFailed: boolean): void {
    batch.completedCount += 1;
    if (hasFailed) batch.failedCount += 1;
    const { input, files, completedCount, failedCount } = batch;
    if (completedCount < files.length) return;
    this.#pendingBatches.delete(batchId);
    this.#logger.info("Per-file batch import: complete", {
      batchId,
      datasourceName: input.datasourceName,
      totalFiles: files.length,
      completedCount,
      failedCount,
      successCount: completedCount - failedCount,
    });
  }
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

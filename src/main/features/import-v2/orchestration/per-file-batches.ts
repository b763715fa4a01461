import { randomUUID } from "node:crypto";
import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput, ImportSourceFile } from "../../../../../shared/imports/import-input.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { ActiveImport } from "./active-import.ts";
import { accept, type ImportDispatcher } from "./import-dispatcher.ts";

interface ChildImport {
  readonly importId: string;
  readonly input: ActiveImport["input"];
}

interface PerFileBatch {
  readonly queue: ChildImport[];
  activeChildImportId: string | undefined;
  readonly totalFiles: number;
  completedCount: number;
  failedCount: number;
  /** What was asked for, of all its files together. */
  readonly input: ActiveImport["input"];
}

/** Imports several files one after another, each into a datastore of its own. */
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
    const [first, ...queue] = files.map((file, index) => ({
      importId: randomUUID(),
      input: createChildInput(input, file, { batchId, batchIndex: index, batchTotal: totalFiles }),
    }));
    if (!first) throw new Error("A batch needs at least one file");
    const counts = { totalFiles, completedCount: 0, failedCount: 0 };
    this.#pendingBatches.set(batchId, { queue, activeChildImportId: first.importId, ...counts, input });
    this.#childToBatchId.set(first.importId, batchId);
    this.#logger.info("Per-file batch import: starting sequential dispatch", {
      batchId,
      totalFiles,
      datasourceName,
    });
    const answer = this.#dispatcher.dispatchSingleImport(first.importId, first.input);
    if (answer.accepted) return accept(batchId, `Started per-file batch import (1 of ${totalFiles})`);
    this.#pendingBatches.delete(batchId);
    this.#childToBatchId.delete(first.importId);
    const message = `Batch import failed to start: ${answer.message}`;
    return { accepted: false, importId: batchId, message };
  }

  /** To be called when an import has ended, whether or not it belongs to a batch. */
  advanceBatch(childImportId: string, hasFailed: boolean): void {
    const batchId = this.#childToBatchId.get(childImportId);
    this.#childToBatchId.delete(childImportId);
    const batch = batchId === undefined ? undefined : this.#pendingBatches.get(batchId);
    if (batchId === undefined || !batch) return;
    batch.activeChildImportId = undefined;
    countChild(batch, hasFailed);
    for (let next = batch.queue.shift(); next; next = batch.queue.shift()) {
      if (this.#dispatchNext(batchId, batch, next)) return;
      countChild(batch, true);
    }
    this.#pendingBatches.delete(batchId);
    const { totalFiles, completedCount, failedCount, input } = batch;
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

  /** Gives up the files whose turn has not come. Answers which import of the batch is under way. */
  dropWaitingFiles(batchId: string): string | undefined {
    const batch = this.#pendingBatches.get(batchId);
    batch?.queue.splice(0);
    return batch?.activeChildImportId;
  }

  abandonAll(): void {
    for (const [batchId, { totalFiles, completedCount, queue }] of this.#pendingBatches) {
      const details = { batchId, totalFiles, completedCount, remainingFiles: queue.length };
      this.#logger.warn("Per-file batch import: abandoned during shutdown", details);
    }
    this.#pendingBatches.clear();
    this.#childToBatchId.clear();
  }

  #dispatchNext(batchId: string, batch: PerFileBatch, { importId, input }: ChildImport): boolean {
    const progress = `${batch.completedCount + 1} of ${batch.totalFiles}`;
    this.#logger.info("Per-file batch import: advancing to next file", { batchId, importId, progress });
    batch.activeChildImportId = importId;
    this.#childToBatchId.set(importId, batchId);
    const answer = this.#dispatcher.dispatchSingleImport(importId, input);
    if (answer.accepted) return true;
    this.#childToBatchId.delete(importId);
    batch.activeChildImportId = undefined;
    const details = { batchId, importId, reason: answer.message };
    this.#logger.warn("Per-file batch import: child dispatch failed, skipping", details);
    return false;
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

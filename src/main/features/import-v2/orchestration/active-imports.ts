import type { ImportStatus } from "../../../../../shared/imports/import-acknowledgment.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import type { ActiveImport } from "./active-import.ts";
import { datastoreGuidOf } from "./datastore-guid-of.ts";
import type { ImportAnnouncer } from "./import-announcer.ts";
import { ImportQueue } from "./import-queue.ts";

export interface ProgressDetails {
  readonly blocksProcessed?: number | undefined;
  readonly totalBlocks?: number | undefined;
  readonly waitingOnGate?: boolean;
}

/** Knows which imports wait or run, and how far each has got. */
export class ActiveImports {
  readonly queue = new ImportQueue();
  readonly #announcer: Pick<ImportAnnouncer, "progress">;
  readonly #imports = new Map<string, ActiveImport>();
  readonly #running = new Map<string, ActiveImport>();

  constructor(announcer: Pick<ImportAnnouncer, "progress">) {
    this.#announcer = announcer;
  }

  get runningCount(): number {
    return this.#listWorking().length;
  }

  /** Whose turn has come, but for who waits for the user. */
  isWorkingOn(vaultId: string): boolean {
    return this.#listWorking().some(({ input }) => toVaultId(input.vaultId) === toVaultId(vaultId));
  }

  add(active: ActiveImport): void {
    this.#imports.set(active.importId, active);
  }

  get(importId: string): ActiveImport | undefined {
    return this.#imports.get(importId);
  }

  remove(importId: string): void {
    this.#imports.delete(importId);
  }

  list(): readonly ActiveImport[] {
    return [...this.#imports.values()];
  }

  /** With those that were cancelled, as long as their threads are still coming to an end. */
  listAll(): readonly ActiveImport[] {
    return [...new Set([...this.#imports.values(), ...this.#running.values()])];
  }

  /** False when it runs already. */
  occupySlot(active: ActiveImport): boolean {
    if (this.#running.has(active.importId)) return false;
    this.#running.set(active.importId, active);
    return true;
  }

  freeSlot(importId: string): void {
    this.#running.delete(importId);
  }

  isImportingInto(vaultId: string): boolean {
    return this.listAll().some(({ input }) => toVaultId(input.vaultId) === toVaultId(vaultId));
  }

  /** Gives the id of the import that is to change the datastore. */
  findActiveImportForDatastore(datastoreGuid: string): string | undefined {
    return this.listAll().find((active) => datastoreGuidOf(active) === datastoreGuid)?.importId;
  }

  describe(importId: string): ImportStatus | null {
    const active = this.#imports.get(importId);
    if (!active) return null;
    const { currentStage: stage, progress, startedAt, partialStatistics: statistics, queueMetadata } = active;
    const { priorityTier, gateRequestedAt, gateAcquiredAt } = queueMetadata;
    const queuePosition = this.#queuePositionOf(active);
    return {
      importId,
      stage,
      progress,
      startedAt,
      statistics,
      priorityTier,
      ...(queuePosition && { queuePosition }),
      ...(gateRequestedAt !== undefined && gateAcquiredAt === undefined && { waitingOnGate: true }),
    };
  }

  /** An import that was cancelled meanwhile makes no progress any more. */
  emitProgress(
    importId: string,
    stage: string,
    progress: number,
    message: string,
    { blocksProcessed, totalBlocks, waitingOnGate }: ProgressDetails = {},
  ): void {
    const active = this.#imports.get(importId);
    if (!active) return;
    active.currentStage = stage;
    active.progress = progress;
    const queuePosition = stage === "queued" ? this.#queuePositionOf(active) : undefined;
    this.#announcer.progress(active, {
      stage,
      progress,
      message,
      priorityTier: active.queueMetadata.priorityTier,
      ...(queuePosition && { queuePosition }),
      ...(waitingOnGate !== undefined && { waitingOnGate }),
      ...(blocksProcessed !== undefined && { blocksProcessed }),
      ...(totalBlocks !== undefined && { totalBlocks }),
    });
  }

  clear(): void {
    this.queue.clear();
    this.#running.clear();
    this.#imports.clear();
  }

  #listWorking(): readonly ActiveImport[] {
    return [...this.#running.values()].filter(({ waitsForUser }) => !waitsForUser);
  }

  #queuePositionOf({ importId, queueMetadata }: ActiveImport): number | undefined {
    if (queueMetadata.queuedAt === undefined || queueMetadata.dequeuedAt !== undefined) return undefined;
    const position = this.queue.positionOf(importId);
    return position > 0 ? position : undefined;
  }
}

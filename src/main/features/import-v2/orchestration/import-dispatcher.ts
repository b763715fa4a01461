import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import { type ImportTrigger, ImportTriggerSchema } from "../../../../../shared/imports/import-events.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { WritePriority } from "../../../services/vault/write-gate/vault-commit-gate.ts";
import { CancellationToken } from "../framework/cancellation-token.ts";
import { startCommitRace } from "../pipeline/commit-race.ts";
import type { ActiveImport, BeforeWork } from "./active-import.ts";
import type { ActiveImports } from "./active-imports.ts";
import type { ImportAnnouncer } from "./import-announcer.ts";
import type { ImportPower } from "./import-power.ts";

const ESTIMATED_TIME_MS = 10_000;

export interface ImportLimits {
  readonly maxConcurrentImports: number;
  readonly maxQueuedImports: number;
}

export interface ImportDispatcherParts {
  readonly logger: NamedLogger;
  readonly imports: ActiveImports;
  readonly limits: ImportLimits;
  readonly announcer: Pick<ImportAnnouncer, "started">;
  readonly power: Pick<ImportPower, "keepAwake" | "letSleep">;
  readonly executeImportPipeline: (active: ActiveImport) => Promise<void>;
}

/**
 * Starts imports as long as there is room, and the waiting ones as soon as there is room again. Into each vault they go
 * one by one, so none takes the room of others only to wait for its vault.
 */
export class ImportDispatcher {
  readonly #parts: ImportDispatcherParts;
  readonly #runs = new Map<ActiveImport, Promise<void>>();
  readonly #finishListeners: ((active: ActiveImport) => void | Promise<void>)[] = [];
  #isClosed = false;

  constructor(parts: ImportDispatcherParts) {
    this.#parts = parts;
  }

  /** Called when an import is over, before the next one starts. */
  onFinished(listener: (active: ActiveImport) => void | Promise<void>): void {
    this.#finishListeners.push(listener);
  }

  /** The input is taken as it is: whoever calls this has checked it. */
  dispatchSingleImport(
    importId: string,
    input: ActiveImport["input"],
    beforeWork?: BeforeWork,
  ): ImportAcknowledgment {
    const { logger, imports, limits, announcer, power } = this.#parts;
    const { queue } = imports;
    if (this.#isClosed) return { accepted: false, importId, message: "The application is closing." };
    const isQueued = !this.#hasFreeSlot() || imports.isWorkingOn(input.vaultId);
    if (isQueued && queue.size >= limits.maxQueuedImports) {
      const message = `Import queue full (${limits.maxQueuedImports} queued). Please wait for current imports to finish.`;
      return { accepted: false, importId, message };
    }
    if (!input.datasourceName) logger.warn("Import without a datasource name", { importId });
    const active = { ...createActiveImport(importId, input), beforeWork };
    try {
      imports.add(active);
      power.keepAwake(importId);
      announcer.started(active, triggerOf(input));
      return isQueued ? this.#enqueue(active) : this.#startAtOnce(active);
    } catch (error) {
      queue.remove(importId);
      imports.remove(importId);
      power.letSleep(importId);
      return { accepted: false, importId, message: `Failed to start import: ${messageOf(error)}` };
    }
  }

  processQueue(): void {
    const { queue } = this.#parts.imports;
    while (!this.#isClosed && this.#hasFreeSlot()) {
      const importId = queue.dequeue((id) => this.#isVaultFree(id));
      if (importId === undefined) return;
      this.startImport(importId);
    }
  }

  startImport(importId: string): void {
    const { logger, imports, executeImportPipeline } = this.#parts;
    const active = imports.get(importId);
    if (!active || !imports.occupySlot(active)) return;
    active.queueMetadata.dequeuedAt = Date.now();
    const run = executeImportPipeline(active)
      .catch((error) => logger.error("executeImportPipeline failed", { importId, error }))
      .then(() => this.onImportFinished(active))
      .finally(() => this.#runs.delete(active));
    this.#runs.set(active, run);
  }

  async onImportFinished(active: ActiveImport): Promise<void> {
    const { logger, imports } = this.#parts;
    const { importId } = active;
    for (const listener of this.#finishListeners) {
      try {
        await listener(active);
      } catch (error) {
        logger.error("What follows an import failed", { importId, error });
      }
    }
    imports.freeSlot(importId);
    imports.remove(importId);
    this.processQueue();
  }

  /** Starts nothing more. */
  close(): void {
    this.#isClosed = true;
  }

  /** Waits until all that still runs has come to its end. */
  async settle(): Promise<void> {
    await Promise.all(this.#runs.values());
  }

  /** As `settle`, for the imports into one vault. */
  async settleVault(vaultId: string): Promise<void> {
    const runs = [...this.#runs].filter(([{ input }]) => toVaultId(input.vaultId) === toVaultId(vaultId));
    await Promise.all(runs.map(([, run]) => run));
  }

  #hasFreeSlot(): boolean {
    const { imports, limits } = this.#parts;
    return imports.runningCount < limits.maxConcurrentImports;
  }

  #isVaultFree(importId: string): boolean {
    const { imports } = this.#parts;
    const active = imports.get(importId);
    return !active || !imports.isWorkingOn(active.input.vaultId);
  }

  #enqueue(active: ActiveImport): ImportAcknowledgment {
    const { imports } = this.#parts;
    const { importId, queueMetadata } = active;
    queueMetadata.queuedAt = Date.now();
    const queuePosition = imports.queue.enqueue(importId, queueMetadata.priorityTier);
    const queueDepth = imports.queue.size;
    const place = `(position ${queuePosition} of ${queueDepth})`;
    imports.emitProgress(importId, "queued", 0, `Queued ${place}`);
    return { ...accept(importId, `Import operation queued ${place}`), queuePosition, queueDepth };
  }

  #startAtOnce({ importId }: ActiveImport): ImportAcknowledgment {
    this.startImport(importId);
    return accept(importId, "Import operation started");
  }
}

export function accept(importId: string, message: string) {
  return { accepted: true, importId, taskId: importId, message, estimatedTime: ESTIMATED_TIME_MS } as const;
}

function createActiveImport(importId: string, input: ActiveImport["input"]): ActiveImport {
  const startedAt = Date.now();
  const priorityTier: WritePriority = input.importType === "auto" ? "auto" : "manual";
  return {
    importId,
    correlationId: `pending-${startedAt}-${importId.slice(0, 8)}`,
    input,
    startedAt,
    cancellationToken: new CancellationToken(),
    commitRace: startCommitRace(),
    queueMetadata: { priorityTier },
    currentStage: "queued",
    progress: 0,
    failed: false,
    waitsForUser: false,
    partialStatistics: null,
    result: null,
  };
}

function triggerOf({ metadata }: ActiveImport["input"]): ImportTrigger | undefined {
  return ImportTriggerSchema.safeParse(metadata?.triggeredBy).data;
}

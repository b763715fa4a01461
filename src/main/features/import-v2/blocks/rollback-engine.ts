import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { EffectStats, ImportEffect } from "../framework/import-effect.ts";
import type { TempDatabase } from "../framework/temp-database.ts";
import { rollbackBlockEffect } from "./rollback-block-effect.ts";
import { rollbackFileEffect } from "./rollback-file-effect.ts";

export interface RollbackEngineConfig {
  readonly tempDb: TempDatabase;
  readonly dbClient: WorkerDbClient;
  /** Prints a line for each change that is undone. */
  readonly debug?: boolean;
  readonly onProgress?: (done: number, total: number) => void;
}

export interface RollbackResult {
  readonly rolledBack: number;
  readonly errors: readonly { readonly effect: ImportEffect; readonly message: string }[];
  readonly durationMs: number;
}

const EFFECTS_PER_REPORT = 10;
const BLOCK_EFFECTS: readonly string[] = ["block_insert", "block_update", "block_delete"];
const FILE_EFFECTS: readonly string[] = ["file_create", "file_delete", "file_move", "file_replace"];

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.rollback-engine");

/** Undoes what a failed import had changed, the newest change first. What can't be undone is listed and passed over. */
export class RollbackEngine {
  readonly #config: RollbackEngineConfig;
  readonly #errors: { effect: ImportEffect; message: string }[] = [];
  #rolledBack = 0;
  #total = 0;

  constructor(config: RollbackEngineConfig) {
    this.#config = config;
  }

  async execute(): Promise<RollbackResult> {
    const startedAt = performance.now();
    const { tempDb, dbClient, onProgress } = this.#config;
    const effects = await tempDb.getEffectsForRollback();
    this.#total = effects.length;
    this.#report(`Rolling back ${this.#total} effects`);

    dbClient.transactionSync(({ db }) => {
      for (const effect of effects.filter(({ effectType }) => BLOCK_EFFECTS.includes(effectType))) {
        try {
          db.transaction(() => rollbackBlockEffect(effect, db, this.#report));
          this.#countUndone();
        } catch (error) {
          this.#noteFailure("Failed to rollback block effect", effect, error);
        }
      }
    });
    for (const effect of effects.filter(({ effectType }) => FILE_EFFECTS.includes(effectType))) {
      try {
        await rollbackFileEffect(effect, this.#report);
        this.#countUndone();
      } catch (error) {
        this.#noteFailure("Failed to rollback file effect", effect, error);
      }
    }

    onProgress?.(this.#total, this.#total);
    const durationMs = Math.round(performance.now() - startedAt);
    return { rolledBack: this.#rolledBack, errors: this.#errors, durationMs };
  }

  async getEffectStats(): Promise<EffectStats> {
    return this.#config.tempDb.getEffectStats();
  }

  readonly #report = (message: string, level: "debug" | "warn" = "debug"): void => {
    if (this.#config.debug) console[level](`[RollbackEngine] ${message}`);
  };

  #countUndone(): void {
    this.#rolledBack += 1;
    if (this.#rolledBack % EFFECTS_PER_REPORT === 0) {
      this.#config.onProgress?.(this.#rolledBack, this.#total);
    }
  }

  #noteFailure(what: string, effect: ImportEffect, error: unknown): void {
    const message = messageOf(error);
    this.#errors.push({ effect, message });
    const { id, effectType, targetId } = effect;
    log.error(what, { effectId: id, effectType, targetId, error: message });
  }
}

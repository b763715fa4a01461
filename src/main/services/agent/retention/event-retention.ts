/*
 * Cleans the event store on a schedule or when called directly. The schedule hands
 * `runRetentionCleanup` to a scheduler, and each pass works out the budget, sweeps the database
 * and logs the counts. Whether a schedule is on shows in one field, which starting fills and
 * stopping empties.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { EVENT_STORE_DATABASE } from "../../event-store/start-event-store.ts";
import { ObservabilityRetentionScheduler } from "./observability-retention-scheduler.ts";

/** Keeps what agents leave in the event store from growing without end. */
export class EventRetention {
  readonly #dbInfra: Pick<DatabaseInfrastructure, "connectionManager">;
  readonly #logger: NamedLogger;
  #scheduler: ObservabilityRetentionScheduler | undefined;

  constructor(dbInfra: Pick<DatabaseInfrastructure, "connectionManager">, logger: NamedLogger) {
    this.#dbInfra = dbInfra;
    this.#logger = logger;
  }

  startRetentionCleanupSchedule(): void {
    // A second scheduler would replace the first, which would then go on with nobody left to stop
    // it.
    if (this.#scheduler) return;
    this.#scheduler = new ObservabilityRetentionScheduler({
      run: () => this.runRetentionCleanup("scheduled"),
    });
    this.#scheduler.start();
    this.#logger.info("observability-retention scheduled");
  }

  stop(): void {
    this.#scheduler?.stop();
    // Emptied so that the schedule can be started again.
    this.#scheduler = undefined;
  }

  /** Never fails. */
  async runRetentionCleanup(trigger: string): Promise<void> {
    const { connectionManager } = this.#dbInfra;
    // Who records no events has none to delete.
    if (!connectionManager.hasConnection(EVENT_STORE_DATABASE)) {
      this.#logger.debug("[AgentSubSystem] eventstore.db unavailable — skipping retention cleanup");
      return;
    }
    try {
      // Loaded when a pass first needs them, and inside the `try`, so that a failed import ends as
      // a warning like a failed sweep.
      const { resolveRetentionBudget } = await import("./retention-budget.ts");
      const { runObservabilityRetention } = await import("./run-observability-retention.ts");
      // Worked out for each pass, so a changed environment variable counts from the next one on.
      const budget = resolveRetentionBudget();
      const startedAt = Date.now();
      const summary = await runObservabilityRetention(
        () => connectionManager.getConnection(EVENT_STORE_DATABASE),
        budget,
      );
      const durationMs = Date.now() - startedAt;
      this.#logger.info("observability-retention completed", { ...summary, durationMs, budget, trigger });
    } catch (error) {
      this.#logger.warn("[AgentSubSystem] Observability retention cleanup failed", {
        error: messageOf(error),
        trigger,
      });
    }
  }
}

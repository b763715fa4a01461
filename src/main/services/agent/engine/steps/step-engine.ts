/*
 * Takes an agent run through three stages: the run itself, an undo pass over its journalled steps
 * if it ended unfinished, and the saving of a receipt. Each stage waits for the one before, so the
 * receipt is built from a result that already carries what the undo pass returned. Concurrent runs
 * share nothing here but the loggers.
 */
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { buildRunReceipt } from "../../../receipts/build-run-receipt.ts";
import { AgentRun } from "./agent-run.ts";
import type { RunConfig } from "./run-config.ts";
import type { RunResult, RunState } from "./run-result.ts";

/** Carries out the runs of all agents. It keeps nothing of them. */
export class StepEngine {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.agent.run");
  readonly #compensationLogger = OTelLoggerFactory.getLogger("kestrune.services.agent.compensation");
  readonly #receiptLogger = OTelLoggerFactory.getLogger("kestrune.services.agent.receipts");

  async run(config: RunConfig, initialState: RunState): Promise<RunResult> {
    const result = await this.maybeRunCompensation(config, await this.runInternal(config, initialState));
    await this.maybePersistReceipt(config, result);
    return result;
  }

  runInternal(config: RunConfig, initialState: RunState): Promise<RunResult> {
    const { runId, agentId, threadId, vaultId } = config;
    const logger = this.#logger.child({ runId, agentId, threadId, vaultId });
    return new AgentRun(config, initialState, logger).run();
  }

  /** The user has allowed what a finished run did. What an unfinished one leaves behind is undone where that is possible. */
  async maybeRunCompensation(config: RunConfig, result: RunResult): Promise<RunResult> {
    const { runId, compensationRunner, executionContext } = config;
    const { outcome, journalSteps } = result;
    const isKept = outcome === "completed" || outcome === "awaiting_approval";
    // One tool result without an error in a committed step is enough. If a run has only failed
    // calls, or successes in steps that were not committed, its result is returned as it came.
    const hasWorked = journalSteps.some(
      ({ commitStatus, toolResults }) =>
        commitStatus === "committed" && toolResults.some(({ error }) => error === null),
    );
    if (!compensationRunner || !executionContext || isKept || !hasWorked) return result;
    const stepCount = journalSteps.length;
    this.#compensationLogger.info("Run terminated; starting compensation pass", {
      runId,
      outcome,
      stepCount,
    });
    // The runner gets the whole journal, failed and uncommitted steps included, and not just the
    // steps that matched above.
    const compensation = await compensationRunner.compensate(journalSteps, executionContext);
    return { ...result, compensation };
  }

  async maybePersistReceipt(config: RunConfig, result: RunResult): Promise<void> {
    const { runId, receiptStore } = config;
    if (!receiptStore) return;
    // Building the receipt is inside the try too, so an error in building or saving costs a
    // warning and the caller still gets its result.
    try {
      await receiptStore.save(buildRunReceipt(config, result));
    } catch (error) {
      this.#receiptLogger.warn("Failed to persist run receipt", { runId, error: messageOf(error) });
    }
  }
}

import type Database from "better-sqlite3";
import { parseRecord } from "../../../../../shared/values.ts";
import { STEP_FIGURES } from "../../../database/schemas/memory/step-figures.ts";
import type { ModelTokens } from "./token-counts.ts";

/** What one call of a model took. */
export interface StepFigures extends ModelTokens {
  readonly runId: string;
  readonly latencyMs: number | null;
  readonly isRolledBack: boolean;
}

interface StepFiguresRow extends Pick<StepFigures, "runId" | "model" | "provider" | "latencyMs"> {
  readonly usage: string | null;
  readonly isRolledBack: number;
}

const STEPS = `
  SELECT run_id AS runId, ${STEP_FIGURES.model} AS model, ${STEP_FIGURES.provider} AS provider,
    ${STEP_FIGURES.usage} AS usage, ${STEP_FIGURES.latencyMs} AS latencyMs, commit_status = 'rolled_back' AS isRolledBack
  FROM agent_runs JOIN agent_steps USING (run_id) WHERE thread_id = ? ORDER BY timestamp`;

/** Of a whole conversation, in the order of its calls. All other figures of models come from these. */
export function querySteps(db: Database.Database, threadId: string): StepFigures[] {
  return db
    .prepare<string, StepFiguresRow>(STEPS)
    .all(threadId)
    .map(({ usage: json, isRolledBack, ...step }) => {
      const usage = parseRecord(json) ?? {};
      return {
        ...step,
        totalTokens: countOf(usage.totalTokens),
        promptTokens: countOf(usage.promptTokens),
        completionTokens: countOf(usage.completionTokens),
        reasoningTokens: countOf(usage.reasoningTokens),
        cachedTokens: countOf(usage.cachedTokens),
        isRolledBack: isRolledBack === 1,
      };
    });
}

function countOf(value: unknown): number {
  return typeof value === "number" ? value : 0;
}

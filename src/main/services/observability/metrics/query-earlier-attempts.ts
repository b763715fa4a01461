import type Database from "better-sqlite3";
import { messageOf } from "../../../libs/message-of.ts";
import type { MetricsDatabases } from "./metrics-databases.ts";
import { type ModelTokens, sumTokens, TOKEN_COUNTS, type TokenCounts } from "./token-counts.ts";

interface RunUsageRow extends ModelTokens {
  readonly runId: string;
}

// The row with the smallest time gives the model: that of the attempt that was given up first.
const TRIED_AGAIN = `
  SELECT job_id AS runId, model, provider, min(timestamp), sum(total_tokens) AS totalTokens,
    sum(prompt_tokens) AS promptTokens, sum(completion_tokens) AS completionTokens,
    sum(reasoning_tokens) AS reasoningTokens, sum(cached_tokens) AS cachedTokens
  FROM jobs.usage_records WHERE thread_id = ? GROUP BY job_id HAVING count(*) > 1`;

/** What answers took before they were tried again. Older journals know only the last attempt, although each is paid for. */
export function queryEarlierAttempts(
  databases: MetricsDatabases,
  db: Database.Database,
  threadId: string,
  steps: readonly (TokenCounts & { readonly runId: string })[],
): ModelTokens[] {
  if (!databases.jobsAttached) return [];
  try {
    const stepsByRun = Map.groupBy(steps, ({ runId }) => runId);
    const runs = db.prepare<string, RunUsageRow>(TRIED_AGAIN).all(threadId);
    return runs.map(({ runId, model, provider, ...taken }) => {
      const known = sumTokens(stepsByRun.get(runId) ?? []);
      const beyond = TOKEN_COUNTS.map((name) => [name, Math.max(0, taken[name] - known[name])]);
      return { model, provider, ...(Object.fromEntries(beyond) as TokenCounts) };
    });
  } catch (error) {
    databases.logJobsQueryFailure("Earlier attempts could not be counted", {
      threadId,
      error: messageOf(error),
    });
    return [];
  }
}

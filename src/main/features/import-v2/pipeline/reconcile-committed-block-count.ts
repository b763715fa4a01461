import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { regionScopeWhere } from "../blocks/region-scope-where.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { RegionScope } from "../framework/region-scope.ts";

export interface BlockCountReconciliation {
  readonly dbClient: WorkerDbClient;
  readonly datastoreId: number;
  readonly statistics: ImportStatistics;
  readonly pushWarning: PipelineContext["pushWarning"];
  readonly logger: PipelineContext["logger"];
  readonly regionScope?: RegionScope | undefined;
}

/** Warns when blocks came or went since the import wrote its own. */
export async function reconcileCommittedBlockCount({
  dbClient,
  datastoreId,
  statistics,
  pushWarning,
  logger,
  regionScope,
}: BlockCountReconciliation): Promise<void> {
  const expected = statistics.activity.actualBlockCountAfter;
  if (expected === undefined) return;
  try {
    const { clause, params } = regionScopeWhere(regionScope);
    const { rows } = await dbClient.execute(
      `SELECT COUNT(*) AS count FROM block AS b WHERE b.datastore = ?${clause}`,
      [datastoreId, ...params],
    );
    const committed = rows[0]?.count;
    if (typeof committed !== "number") {
      logger.warn(
        "[CleanupStage] Block-count reconciliation probe returned no readable count; skipping (non-fatal)",
        { datastoreId },
      );
      return;
    }
    if (committed === expected) return;
    const residual = committed - expected;
    pushWarning({
      stage: "cleanup",
      code: "BLOCK_COUNT_DIVERGENCE",
      message:
        `Committed block count (${committed}) diverges from the writer's in-transaction expectation (${expected}) ` +
        `for datastore ${datastoreId} (residual ${residual}). Rows changed between the persistence commit and ` +
        "cleanup — bug signal, recorded without blocking the event ledger.",
      details: { datastoreId, expectedBlockCount: expected, committedBlockCount: committed, residual },
    });
  } catch (error) {
    logger.warn("[CleanupStage] Block-count reconciliation failed; skipping (non-fatal)", {
      datastoreId,
      error: messageOf(error),
    });
  }
}

/*
 * Answers a completed import with a job that projects its blocks into the entity graph. shouldRun
 * turns away imports that leave nothing to project, and execute first settles an outdated consumer
 * of the temporary database, then describes the source and has the job created. Errors from these
 * steps are logged and returned as a failed result instead of being thrown.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { TempDbConsumerRegistry } from "../../augmentation/jobs/temp-db-consumer-registry.ts";
import type {
  AugmentationOperation,
  OperationGateResult,
  OperationRunResult,
} from "../../augmentation/operations/augmentation-operation.ts";
import type { ImportOperationCompleted } from "../../augmentation/operations/import-operation-completed.ts";
import { GRAPH_CONSUMER, type GraphJobSource } from "./graph-job-source.ts";
import type { GraphProjectionJobs } from "./graph-projection-jobs.ts";
import type { ProjectedDatastores } from "./projected-datastores.ts";
import { retryOnSqliteBusy } from "./retry-on-sqlite-busy.ts";

export interface GraphProjectionOperationParts {
  readonly jobs: Pick<GraphProjectionJobs, "create">;
  readonly tempDbs: Pick<TempDbConsumerRegistry, "reconcileIfStale">;
  readonly projected: Pick<ProjectedDatastores, "has">;
  /**
   * Without this function every vault counts as enabled; only an explicit false turns the
   * projection off.
   */
  readonly isProjectionEnabledForVault?: (vaultId: string) => boolean;
}

const logger = OTelLoggerFactory.getLogger("kestrune.augmentation.operations.graph-projection");

/** Has the entity graph follow each import. */
export class GraphProjectionOperation implements AugmentationOperation {
  readonly name = "graph-projection";
  readonly version = "1";
  readonly consumerName = GRAPH_CONSUMER;
  readonly requirements = {};
  readonly sourcePreference = "either";
  readonly #parts: GraphProjectionOperationParts;

  constructor(parts: GraphProjectionOperationParts) {
    this.#parts = parts;
  }

  async shouldRun({ tempDbPath, statistics }: ImportOperationCompleted): Promise<OperationGateResult> {
    if (!tempDbPath) return { ok: false, reason: "no-tempdb" };
    if (!statistics) return { ok: false, reason: "no-statistics" };
    // A missing count is taken as 0. Deletions alone are reason enough to run, as the graph has to
    // follow them too.
    const { blocksAdded = 0, blocksModified = 0, blocksDeleted = 0 } = statistics;
    return blocksAdded || blocksModified || blocksDeleted
      ? { ok: true }
      : { ok: false, reason: "no-blocks-changed" };
  }

  async execute(event: ImportOperationCompleted): Promise<OperationRunResult> {
    const { importId, vaultId, tempDbPath } = event;
    // Asked again because the path is optional in the event, and execute doesn't rely on shouldRun
    // having been called.
    if (!tempDbPath) return { status: "skipped", reason: "no-tempdb" };
    const details = { operation: this.name, importId, vaultId };
    if (this.#parts.isProjectionEnabledForVault?.(vaultId) === false) {
      logger.info("Graph projection skipped — disabled for this vault", {
        event: "operation-result",
        ...details,
      });
      return { status: "skipped", reason: "projection-disabled-for-vault" };
    }
    try {
      // Awaited before the job is created: if it fails, the catch below reports it and no job is
      // made.
      await this.#settleStaleConsumer(event);
      // The source is described before create runs, and that order matters: create begins with
      // projected.forget, while the description asks projected.has about the same datastore.
      const jobId = await this.#parts.jobs.create(this.#describeSource(event));
      // Null means that no job could be made. A datastore that already has a job makes create
      // throw instead, which ends as "preflight-failed".
      if (jobId) return { status: "completed", jobId };
      logger.warn("createAndRunJob returned null — registry unbound or runner missing", {
        importId,
        vaultId,
      });
      return { status: "failed", reason: "registry-unbound" };
    } catch (cause) {
      logger.error("Graph projection preflight failed", {
        event: "operation-failed",
        ...details,
        error: messageOf(cause),
      });
      return { status: "failed", reason: "preflight-failed", cause };
    }
  }

  #settleStaleConsumer({ vaultId, importId }: ImportOperationCompleted): Promise<void> {
    const job = {
      vaultId,
      importId,
      consumer: GRAPH_CONSUMER,
      augmentationType: "graph_projection",
    } as const;
    // Takes a function and not a promise, so that each retry starts a new call.
    return retryOnSqliteBusy(() => this.#parts.tempDbs.reconcileIfStale(job), {
      label: "reconcileIfStale (graph-projection)",
      logger,
    });
  }

  #describeSource(event: ImportOperationCompleted): GraphJobSource {
    const { tempDbPath, importId, vaultId, datastoreId: datastoreGuid, datasourceName, reaugment } = event;
    // The changes of a first import are all that the datastore holds, so it never needs isWhole.
    // An update or a reaugmentation does when the datastore is not recorded as projected: its
    // changes alone would leave out the blocks of earlier imports.
    const isFirst = !event.isUpdate && !reaugment;
    // Spreading undefined or false adds nothing, so reaugment and isWhole are absent when they
    // don't apply.
    return {
      tempDbPath,
      importId,
      vaultId,
      datastoreGuid,
      datasourceName,
      consumerName: GRAPH_CONSUMER,
      ...(reaugment && { reaugment }),
      ...(!isFirst && !this.#parts.projected.has(vaultId, datastoreGuid) && { isWhole: true }),
    };
  }
}

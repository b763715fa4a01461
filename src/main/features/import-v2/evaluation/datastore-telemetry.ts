import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreSubsystem } from "../../../services/datastore/datastore-subsystem.ts";
import type { StageLogger } from "../framework/stage-logger.ts";

/** What the opening of a datastore has found out about its files. */
export type DatastoreTelemetry = Pick<
  DatastoreSubsystem,
  "consumeReconciliationOutcome" | "getIndexRebuildState"
>;

/** The same for the thread of an import, where no datastores are opened. */
export interface DatastoreFindings {
  readonly reconciliationOutcome: ReturnType<DatastoreTelemetry["consumeReconciliationOutcome"]>;
  readonly indexRebuildState: ReturnType<DatastoreTelemetry["getIndexRebuildState"]>;
}

/** Nothing where the datastores are not opened and nobody has told what was found. */
export function resolveDatastoreTelemetry(
  logger: StageLogger,
  findings?: DatastoreFindings,
): DatastoreTelemetry | undefined {
  if (findings) {
    return {
      consumeReconciliationOutcome: () => findings.reconciliationOutcome,
      getIndexRebuildState: () => findings.indexRebuildState,
    };
  }
  try {
    const container = DIContainer.getInstance();
    if (!container.hasBinding(ServiceTokens.DatastoreSubsystem)) return undefined;
    return container.resolve(ServiceTokens.DatastoreSubsystem);
  } catch (error) {
    const failure = "DatastoreSubsystem unavailable for evaluation-report telemetry";
    logger.debug(`[CleanupStage] ${failure}`, { error: messageOf(error) });
    return undefined;
  }
}

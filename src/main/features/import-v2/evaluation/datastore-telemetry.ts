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

/** Nothing where the datastores are not opened, as in the threads of imports. */
export function resolveDatastoreTelemetry(logger: StageLogger): DatastoreTelemetry | undefined {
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

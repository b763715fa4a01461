import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContextService } from "../../../../database/context/execution-context-service.ts";
import { DEFAULT_COST_PREVIEW_THRESHOLD_USD } from "../../../../database/context/execution-context-state.ts";
import { messageOf } from "../../../../libs/message-of.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");

/** From which cost on the active user wants to be asked. */
export async function resolveCostPreviewThresholdUsd(
  contextService: Pick<ExecutionContextService, "getActiveUserContext"> | undefined,
): Promise<number> {
  try {
    const user = await contextService?.getActiveUserContext();
    return user?.userConfig.costPreviewThresholdUsd ?? DEFAULT_COST_PREVIEW_THRESHOLD_USD;
  } catch (error) {
    const details = { error: messageOf(error) };
    logger.warn("Failed to resolve cost-preview threshold; using default", details);
    return DEFAULT_COST_PREVIEW_THRESHOLD_USD;
  }
}

import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine.turns");

/** One piece of a turn. When it can't be written, the others still are. */
export async function attemptStage<Result>(
  executionId: string,
  failure: string,
  stage: () => Promise<Result>,
): Promise<Result | undefined> {
  try {
    return await stage();
  } catch (error) {
    logger.warn(failure, { executionId, error: messageOf(error) });
    return undefined;
  }
}

import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

/**
 * For an application that lacks some of its data, and waits until its user has closed it. Imports and exports that run already
 * go on. Never fails.
 */
export async function keepWorkFromBeginning(): Promise<void> {
  const stops = [
    blockSchedules,
    () => findService(ServiceTokens.InboxSubsystem)?.getManager()?.stop(),
    () => findService(ServiceTokens.AugmentationSubsystem)?.stopJobs(),
  ];
  for (const stop of stops) {
    try {
      await stop();
    } catch (error) {
      const logger = OTelLoggerFactory.getLogger("kestrune.window.user-data");
      logger.warn("Some work may still begin before the application is closed", { error });
    }
  }
}

function blockSchedules(): void {
  const scheduler = findService(ServiceTokens.SchedulerSubsystem);
  for (const { id } of scheduler?.getAllTasks() ?? []) scheduler?.blockTaskExecution(id);
}

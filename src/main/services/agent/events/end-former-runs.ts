import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { EVENT_STORE_DATABASE } from "../../event-store/start-event-store.ts";
import { endInterruptedRuns } from "./end-interrupted-runs.ts";
import { endInterruptedTurns } from "./end-interrupted-turns.ts";

interface FormerRunParts {
  readonly eventBus: CentralEventBus;
  readonly dbInfra: DatabaseInfrastructure;
  readonly logger: NamedLogger;
}

/**
 * Gives an end to the runs that the application did not live to see through. To be called before the first run of this
 * one. Without an event store, runs leave nothing but receipts.
 */
export async function endFormerRuns({ eventBus, dbInfra, logger }: FormerRunParts): Promise<void> {
  if (!findService(ServiceTokens.PersistableEventRegistry)) return;
  try {
    const connect = () => dbInfra.connectionManager.getRawConnection(EVENT_STORE_DATABASE);
    const receiptStore = findService(ServiceTokens.ReceiptStore);
    endInterruptedTurns({ connect, eventBus }, performance.timeOrigin);
    await endInterruptedRuns({ connect, eventBus, receiptStore }, performance.timeOrigin);
  } catch (error) {
    logger.warn("Interrupted runs stay without an end", { error: messageOf(error) });
  }
}

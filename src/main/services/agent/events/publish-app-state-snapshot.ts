/*
 * Checks an unknown value against AppStateSnapshotSchema and, if it fits, puts it on the event bus
 * as a debug event and returns it parsed.
 */
import {
  APP_STATE_SNAPSHOT_EVENT,
  type AppStateSnapshot,
  AppStateSnapshotSchema,
} from "../../../../../shared/agent/app-state-snapshot.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.app-state");

/** Tells the application what the window shows. Throws for what is no snapshot. */
export function publishAppStateSnapshot(
  eventBus: Pick<CentralEventBus, "publish">,
  rawSnapshot: unknown,
): AppStateSnapshot {
  const { data: snapshot, error } = AppStateSnapshotSchema.safeParse(rawSnapshot);
  if (!snapshot) {
    // Only the issues are logged here; the caller gets the whole error and has to handle it.
    logger.warn("Rejected malformed app-state snapshot", { error: error.issues });
    throw error;
  }
  const { scope, routeName, selectedBlockIds, activeThreadId } = snapshot;
  const event = createBusEvent({
    type: APP_STATE_SNAPSHOT_EVENT,
    category: "agent",
    severity: "debug",
    correlationId: activeThreadId ?? "app-state",
    data: undefined,
  });
  // The data is filled in after the event is made, because emittedAt repeats the event's own
  // timestamp, which createBusEvent returns.
  eventBus.publish({ ...event, data: { snapshot, emittedAt: event.timestamp } });
  logger.debug("Published app-state snapshot", {
    scope,
    routeName,
    selectedCount: selectedBlockIds.length,
    activeThreadId,
  });
  return snapshot;
}

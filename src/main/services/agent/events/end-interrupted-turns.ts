import type Database from "better-sqlite3";
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";

interface TurnRecords {
  /** To the event store. */
  readonly connect: () => Database.Database;
  readonly eventBus: Pick<CentralEventBus, "publish">;
}

/** How the application's end is told of an answer that it has cut off. */
export const INTERRUPTION = {
  terminalReason: "runtime_error",
  diagnosticCode: "external_runtime_interrupted",
  recoverable: true,
  detail: "The application ended before the answer did.",
};

/** Programs outside don't go on with answers that were cut off by the application's end. */
export function endInterruptedTurns({ connect, eventBus }: TurnRecords, startedBefore: number): void {
  const reader = new EventStoreReader(connect());
  const turns = reader.getUnfinishedOperations("agent.external.turn", startedBefore);
  for (const turn of turns) {
    const { correlation: executionId } = turn;
    const data = { ...parseRecord(turn.data), executionId, ...INTERRUPTION };
    eventBus.publish(
      createBusEvent({
        type: ExternalAgentEventType.TURN_FAILED,
        category: "SYSTEM",
        severity: "info",
        correlationId: executionId,
        executionId,
        data,
      }),
    );
  }
}

import { randomUUID } from "node:crypto";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../libs/message-of.ts";

export interface GraphEventBridge {
  /** Answers what ends the subscription. */
  subscribe(type: string, handler: (event: BusEvent) => unknown): () => void;
  /** Never fails. */
  publish(type: string, data: unknown): void;
}

const logger = OTelLoggerFactory.getLogger("kestrune.graph.event-bridge");

export function createGraphEventBridge(
  eventBus: Pick<CentralEventBus, "publish" | "subscribe">,
): GraphEventBridge {
  return {
    subscribe: (type, handler) => eventBus.subscribe(type, handler),
    publish(type, data) {
      const id = randomUUID();
      const envelope = { id, type, timestamp: Date.now(), category: "SYSTEM", severity: "info" };
      try {
        eventBus.publish({ ...envelope, correlationId: id, data });
      } catch (error) {
        logger.warn("graph event-bus publish failed", { eventType: type, error: messageOf(error) });
      }
    },
  };
}

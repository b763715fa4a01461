import { randomUUID } from "node:crypto";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { sanitizeErrorText } from "../../../libs/sanitize-error-text.ts";
import type {
  ManagedRuntimeEvent,
  ManagedRuntimeFailure,
  ManagedRuntimeLifecycleTransition,
} from "./managed-runtime-diagnostics.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.local-server.managed-runtime");

/** Tells everybody when the server starts, stops and fails. What it prints is nobody else's business. */
export function bridgeManagedRuntimeEventsToBus(
  bus: Pick<CentralEventBus, "publish">,
): (event: ManagedRuntimeEvent) => void {
  return (event) => {
    if (event.type === "managed-runtime:lifecycle-transition") publishTransition(bus, event.transition);
  };
}

function publishTransition(
  bus: Pick<CentralEventBus, "publish">,
  { from, to, reason, at, failure }: ManagedRuntimeLifecycleTransition,
): void {
  const correlationId = `managed-runtime:${new Date(at).toISOString()}:${randomUUID()}`;
  const details = { reason, ...(failure && { failure: redactFailure(failure) }) };
  const publish = (type: string, data: object) => {
    try {
      bus.publish({
        id: randomUUID(),
        type,
        timestamp: at,
        category: "SYSTEM",
        severity: failure ? "error" : "info",
        correlationId,
        metadata: { source: "managed-runtime" },
        data,
      });
    } catch (error) {
      logger.warn(`Failed to publish ${type} to bus`, { from, to, error: messageOf(error) });
    }
  };
  publish("agent.runtime.lifecycle", { from, to, ...details });
  if (to === "failed" || (from === "stopping" && to === "idle") || failure) {
    const terminalState = to === "failed" ? "failed" : "stopped";
    publish("agent.runtime.sidecar.exit", { terminalState, ...details });
  }
}

// The cause is whatever the server or the system said.
function redactFailure({ cause: _cause, message, ...rest }: ManagedRuntimeFailure): ManagedRuntimeFailure {
  return { ...rest, message: sanitizeErrorText(message) };
}

/*
 * Derives the refs that a run's events carry from the context its turn starts with, and tells
 * which event types close a turn. The vendor's session hash isn't set here, as the context fields
 * read don't include it.
 */
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { ExternalTurnStartContext } from "./external-runtime-adapter.ts";
import type { ExternalRuntimeEventRefs } from "./external-runtime-event.ts";

export function refsForContext(context: ExternalTurnStartContext): ExternalRuntimeEventRefs {
  const { runId, executionId, instance, scope } = context;
  return {
    vaultId: scope.vaultId,
    threadId: scope.threadId,
    runId,
    executionId,
    externalRuntimeProvider: instance.providerKind,
    externalRuntimeInstanceId: instance.id,
  };
}

/**
 * A type that isn't listed, such as a content delta, leaves the turn open.
 */
const TERMINAL_EVENTS: readonly ExternalAgentEventType[] = [
  ExternalAgentEventType.TURN_COMPLETED,
  ExternalAgentEventType.TURN_CANCELLED,
  ExternalAgentEventType.TURN_FAILED,
];

/** Whether a turn has ended with an event of this type. */
export function isTerminalEvent(type: ExternalAgentEventType): boolean {
  return TERMINAL_EVENTS.includes(type);
}

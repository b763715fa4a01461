import { AgentRunEventType } from "./agent-run-event-type.ts";

interface RunEvent {
  readonly type: string;
  readonly data: Readonly<Record<string, unknown>>;
}

const ENDS: readonly string[] = [
  AgentRunEventType.EXECUTION_COMPLETED,
  AgentRunEventType.EXECUTION_FAILED,
  AgentRunEventType.EXECUTION_CANCELLED,
  AgentRunEventType.STREAM_ABORTED,
];

/** The events of a run by which `areStepsKnown` decides. */
export const STEP_COUNTING_EVENTS: readonly string[] = [AgentRunEventType.STEP_STARTED, ...ENDS];

/**
 * Whether everything is still known that a run did, for whoever judges its answer. What it did step by step is deleted
 * long before its end, which tells how many steps there were. Takes the run's events in their order.
 */
export function areStepsKnown(events: readonly RunEvent[]): boolean {
  const end = events.findLast(({ type }) => ENDS.includes(type));
  // A run that goes on has a first step.
  const stepCount = end ? Number(end.data.stepCount ?? 0) : 1;
  return events.filter(({ type }) => type === AgentRunEventType.STEP_STARTED).length >= stepCount;
}

import type { BusEvent } from "../bus-event.ts";
import type { QueuePriority } from "./queued-event.ts";

/** Publishers also know "medium", which ranks as normal. */
export function queuePriority({ metadata }: BusEvent): QueuePriority {
  return metadata?.priority === "high" || metadata?.priority === "low" ? metadata.priority : "normal";
}

/** Questions to the person and their outcome: somebody waits for them, so none may be lost or cut short. */
export function isApproval({ category }: BusEvent): boolean {
  return category === "HITL";
}

export function payloadId({ data }: BusEvent): unknown {
  return typeof data === "object" && data !== null && "id" in data ? data.id : undefined;
}

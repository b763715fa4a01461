import { HITLEventType } from "../../../../shared/agent/hitl-event-type.ts";
import { SearchEventType } from "../../../../shared/channels/sessions.ts";
import type { BusEvent } from "./bus-event.ts";
import { SSEventType } from "./ss-event-type.ts";

const CONFIDENTIAL_FIELDS: ReadonlySet<string> = new Set(["args", "result", "response", "query", "insights"]);

/**
 * What the window sends and gets back, and what somebody searches for: keys, tokens and secrets travel in it, so it never
 * reaches a log.
 */
export const CONFIDENTIAL_EVENT_TYPES: ReadonlySet<string> = new Set([
  SSEventType.IPC_REQUEST_RECEIVED,
  SSEventType.IPC_ASYNC_TASK_COMPLETED,
  HITLEventType.REQUEST_RESPONDED,
  SearchEventType.CACHE_HIT,
  SearchEventType.CACHE_MISS,
  SearchEventType.SEARCH_TRACKED,
  SearchEventType.INSIGHTS_GENERATED,
]);

/** The event's payload as it may be shown. */
export function redactedData({ type, data }: BusEvent): unknown {
  if (!CONFIDENTIAL_EVENT_TYPES.has(type) || typeof data !== "object" || data === null) return data;
  return Object.fromEntries(
    Object.entries(data).map(([name, value]) => [name, CONFIDENTIAL_FIELDS.has(name) ? "[redacted]" : value]),
  );
}

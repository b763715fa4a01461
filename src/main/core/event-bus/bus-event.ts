import { randomUUID } from "node:crypto";

/** The envelope of everything that happens in the main part. Every publisher builds it whole. */
export interface BusEvent {
  id: string;
  type: string;
  /** Milliseconds since the Unix epoch. */
  timestamp: number;
  category: string;
  severity: string;
  correlationId: string;
  executionId?: string;
  data: unknown;
  metadata?: BusEventMetadata;
  sessionId?: string;
  environment?: string;
}

export interface BusEventMetadata {
  source?: string;
  windowId?: string | number;
  duration?: number;
  priority?: string;
  routingMode?: string;
  rendererChannel?: string;
  batching?: boolean;
  requiresRouting?: boolean;
  executionId?: string;
  channel?: string;
  causationId?: string;
  actor?: string;
  interface?: string;
  vaultId?: string;
  tags?: readonly string[];
  [field: string]: unknown;
}

/** Completes an event with an id, the current time and, unless it belongs to an operation, a correlation id. */
export function createBusEvent(
  event: Omit<BusEvent, "id" | "timestamp" | "correlationId"> & { correlationId?: string },
): BusEvent {
  return {
    ...event,
    id: randomUUID(),
    timestamp: Date.now(),
    correlationId: event.correlationId ?? randomUUID(),
  };
}

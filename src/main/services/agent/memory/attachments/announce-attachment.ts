/*
 * Publishes an event about a grant or receipt on the bus, with a fixed selection of its fields as
 * data. It returns nothing and throws nothing when publishing fails, so callers can announce after
 * storing without risking their own result.
 */
import type { AgentRunEventType } from "../../../../../../shared/agent/agent-run-event-type.ts";
import { createBusEvent } from "../../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { AttachmentGrant } from "./attachment-grant.ts";
import type { AttachmentReceipt } from "./attachment-receipt.ts";

export type AttachmentEventBus = Pick<CentralEventBus, "publish">;

/**
 * Only these fields leave the record. A new field stays unannounced until it is named here, and a
 * file's name is not among them.
 */
const TOLD = [
  "vaultId",
  "threadId",
  "projectId",
  "grantId",
  "receiptId",
  "attachmentId",
  "sourceKind",
  "custodyTier",
  "workspaceId",
  "runtimeBackend",
  "destination",
  "modelId",
  "scopeStatus",
  "byteCount",
  "tokenEstimate",
  "refusalReason",
];

/** Lets users follow what became of their attachments. What is stored stands, even when nobody can hear of it. */
export function announceAttachment(
  eventBus: AttachmentEventBus | undefined,
  type: AgentRunEventType,
  record: AttachmentGrant | AttachmentReceipt,
): void {
  // Grants and receipts don't share all fields. Looked up by name, one that a record lacks gives
  // undefined.
  const fields: Readonly<Partial<Record<string, unknown>>> = record;
  try {
    // Without a bus the event isn't even built. A grantId of null adds no correlationId.
    eventBus?.publish(
      createBusEvent({
        type,
        category: "SYSTEM",
        severity: "info",
        metadata: { source: "agent" },
        ...(record.grantId !== null && { correlationId: record.grantId }),
        data: Object.fromEntries(TOLD.map((field) => [field, fields[field]])),
      }),
    );
  } catch (error) {
    OTelLoggerFactory.getLogger("kestrune.services.agent.attachments").warn(
      "What became of an attachment could not be announced",
      { type, error },
    );
  }
}

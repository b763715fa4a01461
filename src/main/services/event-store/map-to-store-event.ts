import { toJsonText } from "../../../../shared/logging/json-text.ts";
import { isRecord, type PlainRecord } from "../../../../shared/values.ts";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import { redactedData } from "../../core/event-bus/confidential-events.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { EventStoreRow } from "./event-store-row.ts";
import { redactToolCallContent } from "./redact-tool-call-content.ts";
import { summarizeEvent } from "./summarize-event.ts";

const SHARED_REF_KEYS = [
  "threadId",
  "requestId",
  "taskKind",
  "modelFamily",
  "runtimeBackend",
  "externalRuntimeProvider",
  "externalRuntimeInstanceId",
  "vendorSessionHash",
  "promptFamily",
  "outputParserId",
];
const PAYLOAD_REF_KEYS = [
  "datastoreGuid",
  "importId",
  "exportId",
  "eventPackagePath",
  "datastoreId",
  "vaultId",
  "collectionGuid",
  "actionId",
  "invocationId",
  "executionId",
  "runId",
  ...SHARED_REF_KEYS,
];
const NESTED_REF_KEYS = [
  "runMode",
  "agentVersion",
  "promptVersion",
  "toolsetVersion",
  "releaseSha",
  "evalSpecId",
  "evalRubricId",
  "golden",
  ...SHARED_REF_KEYS,
];

/** Else they would be filed with the datastore's first import, which bears the same id. */
const OWN_OPERATION = /^datastore\.(?:delete|tail-prune)\./;

/** The row under which a bus event is stored as `domainType`. */
export function mapToStoreEvent(event: BusEvent, domainType: string): EventStoreRow {
  const { metadata = {} } = event;
  const payload = (typeof event.data === "object" && event.data ? event.data : {}) as PlainRecord;
  return {
    id: event.id,
    timestamp: event.timestamp,
    type: domainType,
    version: 1,
    correlation: resolveCorrelation(event, domainType, payload),
    causation: metadata.causationId ?? null,
    source: metadata.source ?? "unknown",
    actor: metadata.actor ?? null,
    interface: metadata.interface ?? null,
    vault_id: metadata.vaultId ?? (payload.vaultId as string | undefined) ?? null,
    severity: event.severity ?? "info",
    summary: summarizeEvent(domainType, payload),
    data: toStoredJson(withoutConfidences(event)),
    refs: extractRefs(payload),
    duration_ms: (payload.duration ?? payload.durationMs ?? null) as number | null,
    tags: metadata.tags ?? null,
  };
}

/** Assistants outside tell of the files that they write as they call the tools for it. */
function withoutConfidences(event: BusEvent): unknown {
  const data = redactedData(event);
  return isRecord(data) ? redactToolCallContent(data) : data;
}

/** Copies the ids by which events are looked up out of a payload, as JSON text. */
export function extractRefs(payload: PlainRecord): string | null {
  const refs: PlainRecord = {};
  copyPresent(payload, PAYLOAD_REF_KEYS, refs);
  if (isRecord(payload.refs)) copyPresent(payload.refs, NESTED_REF_KEYS, refs);
  return Object.keys(refs).length > 0 ? toStoredJson(refs) : null;
}

function copyPresent(source: PlainRecord, keys: readonly string[], target: PlainRecord): void {
  for (const key of keys) if (source[key] !== undefined) target[key] = source[key];
}

function resolveCorrelation(event: BusEvent, domainType: string, payload: PlainRecord): string {
  if (domainType.startsWith("inbox.")) return event.correlationId;
  const { importId, exportId, executionId, invocationId, runId } = payload;
  const run = importId || exportId || executionId || invocationId || runId;
  if (run) return String(run);
  if (OWN_OPERATION.test(domainType)) return event.correlationId;
  const { datastoreId, datastoreGuid, collectionGuid } = payload;
  return String(datastoreId ?? (datastoreGuid || collectionGuid || event.correlationId));
}

// Publishers put whatever they have into their events, and none of it may fail them.
function toStoredJson(value: unknown): string | null {
  if (value === undefined || value === null) return null;
  try {
    return toJsonText(value) ?? null;
  } catch (error) {
    return JSON.stringify({ unserializable: messageOf(error) });
  }
}

/*
 * Builds the record the window shows for one stored operation. The JSON data of the operation is
 * read first, completed from the blob store where it points there, and everything else is derived
 * from that one record: the datastore, the failure, the shortfall of an export and the summary.
 * The data comes from outside the type system, so each member is checked before use and becomes
 * null, false, zero or an empty list when it is absent or of the wrong type.
 */
import type { UiOperation } from "../../../../../shared/data-grid/ui-operation.ts";
import type { ExportShortfall } from "../../../../../shared/exports/export-shortfall.ts";
import { PlannedDeletionSchema } from "../../../../../shared/imports/deletion-consent.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import type { EventBlobReader } from "../../event-store/event-blob-reader.ts";
import type { Operation } from "../../event-store/event-store-row.ts";
import { summarizeEvent } from "../../event-store/summarize-event.ts";

/** What the operations are called after which there can be a datastore to look at. */
const KIND_LABELS: Readonly<Record<string, string>> = {
  import: "Import",
  update: "Update",
  reparse: "Reparse",
  "datastore.delete": "Datastore",
  "datastore.prune": "Datastore",
  "datastore.tail-prune": "Datastore",
};

/** Stands in a summary for a datastore of which nothing is known. */
const PLACEHOLDER = "datastore #?";

export function toUiOperation(operation: Operation, blobs: EventBlobReader): UiOperation {
  const { type, status, started_at, completed_at } = operation;
  const data = readData(operation, blobs);
  const { datastoreId, ...datastore } = findDatastore(data);
  const kind = kindOf(type, data);
  // An interruption is a failure with a reason of its own; the retry flag is true or false only
  // then and null otherwise.
  const isInterrupted = status === "failed" && data?.reason === "interrupted";
  return {
    _id: operation.correlation,
    operationType: type,
    status,
    summary: summarizeOperation(operation, data, kind),
    startedAt: toInstant(started_at),
    completedAt: toInstant(completed_at),
    duration: operation.duration_ms,
    vaultId: operation.vault_id,
    actor: operation.actor,
    interface: operation.interface,
    eventCount: operation.event_count,
    datastoreId,
    ...datastore,
    datasourceName: isFilledText(data?.datasourceName) ? data.datasourceName : null,
    inboxDispatched: data?.inboxDispatched === true,
    canOpenInDataPreview: datastoreId !== null && leavesDatastore(kind, status),
    reason: isInterrupted ? "interrupted" : null,
    failure: status === "failed" ? findFailure(data) : null,
    isPartial: data?.isPartial === true,
    shortfall: type === "export" && status !== "running" ? findShortfall(data) : null,
    retryExhausted: isInterrupted ? data.retryExhausted === true : null,
  };
}

/** The payload of a large event lies elsewhere; its short members stay with the operation. */
function readData({ data: json }: Operation, blobs: EventBlobReader): PlainRecord | undefined {
  const data = parseRecord(json);
  // The operation's own members are spread last, so they win over members of the same name in the
  // payload.
  return typeof data?.blobSeq === "number" ? { ...blobs.getPayload(data.blobSeq), ...data } : data;
}

function kindOf(type: string, data: PlainRecord | undefined): string {
  // An update is stored as an import with a flag. Only the label and the preview rule use this
  // kind; the window still gets the stored type.
  return type === "import" && data?.isUpdate === true ? "update" : type;
}

function leavesDatastore(kind: string, status: string): boolean {
  if (kind === "import") return status === "completed";
  // A deletion that failed or still runs leaves something to open; a completed one does not.
  if (kind === "datastore.delete") return status !== "completed";
  // The other labelled kinds qualify in any status, while a type without a label, such as an
  // export, does not. Asking for own keys keeps inherited names like "toString" out.
  return Object.hasOwn(KIND_LABELS, kind);
}

function findDatastore(data: PlainRecord = {}) {
  const datastore = isRecord(data.datastore) ? data.datastore : {};
  const result = isRecord(data.result) ? data.result : {};
  // For each member the first acceptable candidate wins, so an id of 0 at the top level falls
  // through to the one in the datastore or the result.
  return {
    datastoreId: [data.datastoreId, datastore._id, result.datastoreId].find(isDatastoreId) ?? null,
    datastoreGuid: [data.datastoreGuid, datastore.guid, result.datastoreGuid].find(isFilledText) ?? null,
    datastoreName:
      [data.datastoreName, data.name, datastore.name, result.datastoreName].find(isFilledText) ?? null,
  };
}

function findFailure(data: PlainRecord = {}): UiOperation["failure"] {
  if (!isRecord(data.error)) return null;
  const { code, explanation, deletion } = data.error;
  return {
    code: isFilledText(code) ? code : null,
    // What was found to quote something is a marker now.
    explanation: isFilledText(explanation) && !explanation.startsWith("[redacted:") ? explanation : null,
    deletion: PlannedDeletionSchema.safeParse(deletion).data ?? null,
  };
}

function findShortfall({ statistics, problems, error }: PlainRecord = {}): ExportShortfall {
  const { missingDocuments, missingFiles } = isRecord(statistics) ? statistics : {};
  // An error takes the place of the problem list, even when its message turns out to be empty and
  // is filtered away.
  const told = isRecord(error) ? [error.message] : Array.isArray(problems) ? problems : [];
  return {
    missingDocuments: Number(missingDocuments ?? 0),
    missingFiles: Number(missingFiles ?? 0),
    problems: told.filter(isFilledText),
  };
}

/** The stored summary, unless the data of the operation tells more. */
function summarizeOperation(
  { type, status, summary }: Operation,
  data: PlainRecord | undefined,
  kind: string,
): string | null {
  if (!data) return summary;
  // A running import is looked up as "import.started", a failed one as "import.failed".
  const eventType = `${type}.${status === "running" ? "started" : status}`;
  const derived = summarizeEvent(eventType, {});
  // A stored summary is generic when it says no more than the event type does without data; such a
  // text may be replaced.
  const isGeneric = !summary || summary === derived || summary === type || summary.startsWith(`${type}.`);
  if (!isGeneric && !summary.includes(PLACEHOLDER)) return summary;
  const refined = summarizeEvent(eventType, data);
  // A specific summary is also kept when the refined one would bring in the word "unknown" that it
  // did not have itself.
  if (refined === derived || (!isGeneric && isVague(refined) && !isVague(summary))) return summary;
  // For an update, "datastore #?" becomes "Update"; a kind without a label keeps the placeholder.
  return refined.replace(PLACEHOLDER, KIND_LABELS[kind] ?? PLACEHOLDER);
}

function isVague(summary: string): boolean {
  return /\bunknown\b/i.test(summary);
}

function isDatastoreId(value: unknown): value is number {
  // Zero, negative numbers, fractions and numeric texts are all refused.
  return Number.isInteger(value) && (value as number) > 0;
}

function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function toInstant(time: number | null): Date | null {
  return time === null ? null : new Date(time);
}

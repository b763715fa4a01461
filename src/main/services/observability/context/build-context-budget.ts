/*
 * Finds the newest context assembly event of a conversation and turns its receipt into a budget
 * report. The event is looked up in the attached event store, its payload is fetched from a blob
 * where it was too large, and the result is then projected field by field. A store that is not
 * attached, a failed query or an unreadable receipt each end in undefined, so the caller simply
 * has no budget to show.
 */
import type Database from "better-sqlite3";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import type { ThreadContextBudget } from "../../../../../shared/observability/thread-context-budget.ts";
import { isRecord, type PlainRecord, parseRecord, recordOf } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { EventBlobReader } from "../../event-store/event-blob-reader.ts";
import type { MetricsDatabases } from "../metrics/metrics-databases.ts";
import { projectContextSource } from "./project-context-source.ts";
import { projectPromptLayer } from "./project-prompt-layer.ts";
import { numbersOf, textOrUndefined } from "./read-fields.ts";
import { readScopeOutcome } from "./read-scope-outcome.ts";

/**
 * The seq is needed twice: it breaks ties between events of the same time, and it finds the blob
 * of a large payload.
 */
interface AssemblyEvent {
  readonly seq: number;
  readonly data: string | null;
  readonly timestamp: number;
}

/**
 * These names fix the shape of the report: each one is present in the result, with 0 where the
 * receipt has no number for it.
 */
const ALLOCATION = [
  "totalBudget",
  "inputBudget",
  "outputReserve",
  "systemPromptBudget",
  "currentUserMessageBudget",
  "toolCatalogBudget",
  "historyBudget",
  "retrievalBudget",
  "derivedBudget",
  "unallocatedBudget",
] as const;
const ESTIMATED = [
  "systemPromptTokens",
  "historyTokens",
  "userMessageTokens",
  "toolCatalogTokens",
  "retrievalTokens",
  "derivedTokens",
  "totalTokens",
] as const;

// The event belongs to a run, and names its conversation only inside.
const LATEST_ASSEMBLY = `
  SELECT seq, data, timestamp FROM events.events
  WHERE type = ? AND json_extract(data, '$.threadId') = ? AND json_extract(data, '$.threadId') IS NOT NULL
  ORDER BY timestamp DESC, seq DESC LIMIT 1`;

/** What the model was given to read for the latest answer. */
export function buildContextBudget(
  databases: MetricsDatabases,
  db: Database.Database,
  threadId: string,
): ThreadContextBudget | undefined {
  if (!databases.eventstoreAttached) return undefined;
  let event: AssemblyEvent | undefined;
  try {
    event = db
      .prepare<[string, string], AssemblyEvent>(LATEST_ASSEMBLY)
      .get(AgentRunEventType.CONTEXT_ASSEMBLY, threadId);
  } catch (error) {
    // The failure is logged and not thrown. The event stays undefined, and the check below ends
    // the call.
    databases.logEventstoreQueryFailure("Context-budget query failed", { threadId, error: messageOf(error) });
  }
  if (!event?.data) return undefined;
  const receipt = readReceipt(db, event);
  if (receipt) return describeReceipt(threadId, event.timestamp, receipt);
  databases.logger.debug("Context-assembly receipt is not an object — skipping", { threadId });
  return undefined;
}

/** A large one lies beside its event. */
function readReceipt(db: Database.Database, { seq, data }: AssemblyEvent): PlainRecord | undefined {
  const stored = parseRecord(data);
  // A number in blobSeq marks a stub whose payload lies elsewhere. The lookup then goes by the
  // event's own seq and not by that number.
  if (typeof stored?.blobSeq !== "number") return stored;
  // If the blob gives nothing, the stub itself is described, and its missing numbers show as 0.
  return new EventBlobReader(db).getPayload(seq) ?? stored;
}

function describeReceipt(threadId: string, capturedAt: number, receipt: PlainRecord): ThreadContextBudget {
  const { provenance, allocation, estimated } = recordOf(receipt.budget);
  const promptLayer = projectPromptLayer(receipt.prompt);
  // A decision without a status in text gives undefined here, and the field is then left out
  // below.
  const scopeAuthority = readScopeOutcome(recordOf(receipt.scope).decision);
  // Fields with a default are always there, the others only when they have a value. A source that
  // is no record is described as an empty one, so the list keeps its length and order.
  return {
    threadId,
    assemblyId: textOrUndefined(receipt.assemblyId) ?? "",
    model: textOrUndefined(receipt.model) ?? "unknown",
    capturedAt,
    allocation: numbersOf(allocation, ALLOCATION),
    estimated: numbersOf(estimated, ESTIMATED),
    ...(provenance !== undefined && { provenance }),
    toolCatalog: numbersOf(receipt.toolCatalog, ["count", "tokenEstimate"]),
    sources: Array.isArray(receipt.sources)
      ? receipt.sources.map((source) => projectContextSource(isRecord(source) ? source : {}))
      : [],
    ...(promptLayer && { promptLayer }),
    ...(scopeAuthority && { scopeAuthority }),
  };
}

import { type TurnPart, TurnPartSchema } from "../../../../../../shared/agent/turn-parts.ts";
import { parseRecord } from "../../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { maskSecrets } from "../../../../libs/mask-secrets.ts";

export interface MessagePartRow {
  /** The execution's id and the part's, joined by "::". */
  readonly id: string;
  readonly thread_id: string;
  readonly execution_id: string;
  readonly seq: number;
  readonly kind: string;
  readonly tool_call_id: string | null;
  readonly payload: string;
  readonly created_at: string;
}

const SEPARATOR = "::";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.message-parts");

export function toMessagePartRow(threadId: string, part: TurnPart, now: string): MessagePartRow {
  const { partId, executionId, seq, startedAt = now, kind, ...details } = part;
  const { toolCallId, ...payload } = { toolCallId: undefined, ...details };
  const json = JSON.stringify(payload);
  return {
    id: `${executionId}${SEPARATOR}${partId}`,
    thread_id: threadId,
    execution_id: executionId,
    seq,
    kind,
    tool_call_id: toolCallId ?? null,
    // A tool may have been called with a key, and errors can name one. What was written is the conversation itself.
    payload: "text" in part ? json : maskSecrets(json),
    created_at: startedAt,
  };
}

/** Nothing for a row that can't be read, which must not hide the others. */
export function toTurnPart(row: MessagePartRow): TurnPart | undefined {
  const payload = parseRecord(row.payload);
  if (!payload) {
    logger.warn("agent_message_parts payload decode failed; dropping row", { kind: "parse_failure" });
    return undefined;
  }
  const { success, data } = TurnPartSchema.safeParse({
    partId: row.id.slice(row.execution_id.length + SEPARATOR.length),
    executionId: row.execution_id,
    seq: row.seq,
    startedAt: row.created_at,
    kind: row.kind,
    ...(row.tool_call_id !== null && { toolCallId: row.tool_call_id }),
    ...payload,
  });
  if (!success) {
    logger.warn("agent_message_parts row failed schema validation; dropping", { kind: "validation_failure" });
  }
  return data;
}

/*
 * Translates single messages of the program into the application's own events. Each message is
 * mapped by itself and no state is kept, so putting pieces together and telling answers apart is
 * left to the reader of the stream. Values are checked before use, because messages arrive as
 * unknown, and a message without a meaning here becomes an empty list instead of an error.
 */
import { ExternalAgentEventType } from "../../../../../../shared/agent/external-agent-event-type.ts";
import { filledTextOf, isRecord, type PlainRecord, recordOf } from "../../../../../../shared/values.ts";
import { buildRuntimeFailurePayload } from "../../runtime/build-runtime-failure-payload.ts";

export interface ClaudeEvent {
  readonly type: ExternalAgentEventType;
  readonly fields: Readonly<PlainRecord>;
}

/** What a message says in the words that hold for all programs. Most say nothing that matters here. */
export function mapClaudeMessage(message: unknown): readonly ClaudeEvent[] {
  if (!isRecord(message)) return [];
  switch (message.type) {
    // A whole message only repeats what came in pieces.
    case "stream_event":
      return mapStreamEvent(message);
    case "result":
      return [mapResult(message)];
    case "system":
      return mapSystemMessage(message);
    case "auth_status": {
      const detail = filledTextOf(message.error);
      return detail ? [warn({ diagnosticCode: "claude_auth_status", detail })] : [];
    }
    // Whole assistant messages end up here too. Where no pieces came before one, readClaudeEvents
    // takes its text by another way.
    default:
      return [];
  }
}

function mapStreamEvent({ event, uuid }: PlainRecord): ClaudeEvent[] {
  const { type, delta } = recordOf(event);
  // Other deltas, such as those with a tool's input, carry no text field and so yield no event.
  const text = type === "content_block_delta" ? filledTextOf(recordOf(delta).text) : undefined;
  if (!text) return [];
  return [{ type: ExternalAgentEventType.CONTENT_DELTA, fields: { delta: text, ...itemId(uuid) } }];
}

function mapResult(message: PlainRecord): ClaudeEvent {
  const { subtype, is_error, uuid, duration_ms, total_cost_usd, usage } = message;
  // Without a sign-in, the program calls its complaint a success.
  if (subtype !== "success" || is_error === true) {
    return { type: ExternalAgentEventType.TURN_FAILED, fields: describeFailure(message) };
  }
  return {
    type: ExternalAgentEventType.TURN_COMPLETED,
    fields: {
      terminalReason: "completed",
      ...itemId(uuid),
      ...(typeof duration_ms === "number" && { durationMs: duration_ms }),
      ...(typeof total_cost_usd === "number" && { totalCostUsd: total_cost_usd }),
      ...(isRecord(usage) && { usage }),
    },
  };
}

/**
 * Gathers whatever explanation the message has into one error and lets the shared payload builder
 * classify it. With subtype "success", is_error true and result "Please log in", the error reads
 * "Please log in" and the code passed along is "claude_result_error".
 */
function describeFailure({ subtype, errors, is_error, result, error, uuid }: PlainRecord): PlainRecord {
  // The result counts as a complaint only when is_error is true; otherwise it may be part of an
  // answer. The false left in its place is filtered out below.
  const texts = [...(Array.isArray(errors) ? errors : []), is_error === true && result, error];
  const reason = subtype === undefined || subtype === "success" ? "result_error" : String(subtype);
  const { terminalReason, recoverable, nextAction, diagnosticCode, detail } = buildRuntimeFailurePayload(
    new Error(texts.filter(filledTextOf).join("\n")),
    `claude_${reason}`,
    "claude",
  );
  // A failure that the builder recognises as a missing sign-in gets one fixed code, whatever the
  // subtype was.
  return {
    terminalReason,
    recoverable,
    ...(nextAction && { nextAction }),
    diagnosticCode: terminalReason === "auth_required" ? "claude_auth_required" : diagnosticCode,
    detail,
    ...itemId(uuid),
  };
}

function mapSystemMessage(message: PlainRecord): ClaudeEvent[] {
  // The program's own refusals take the same form as those from the permission callback, so both
  // look alike to whoever receives the events.
  if (message.subtype === "permission_denied") {
    const refs = {
      approvalKind: filledTextOf(message.tool_name) ?? "unknown",
      ...itemId(message.tool_use_id),
    };
    return describeRefusal(refs, filledTextOf(message.message));
  }
  // Without it, the turn would be missing among the person's activities.
  if (message.subtype === "init") return [{ type: ExternalAgentEventType.TURN_STARTED, fields: {} }];
  if (message.subtype !== "notification") return [];
  const { key, text, priority } = message;
  // The notification's key serves as the code, so codes from here aren't a closed set.
  const diagnosticCode = filledTextOf(key) ?? "claude_notification";
  return [warn({ diagnosticCode, detail: filledTextOf(text), priority: filledTextOf(priority) })];
}

/** A tool that the program may not use: nobody is asked. */
export function describeRefusal(refs: Readonly<PlainRecord>, detail?: string): ClaudeEvent[] {
  // The references are repeated in the answer so that the two events can be matched. The request
  // always comes before its resolution.
  const answer = { ...refs, decision: "deny", ...(detail && { detail }) };
  return [
    { type: ExternalAgentEventType.APPROVAL_REQUESTED, fields: refs },
    { type: ExternalAgentEventType.APPROVAL_RESOLVED, fields: answer },
  ];
}

const warn = (fields: Readonly<PlainRecord>): ClaudeEvent => ({
  type: ExternalAgentEventType.WARNING,
  fields,
});

/**
 * Gives an empty object instead of an undefined value, so that spreading it adds no key at all.
 */
function itemId(value: unknown): { readonly vendorItemId?: string } {
  const vendorItemId = filledTextOf(value);
  return vendorItemId === undefined ? {} : { vendorItemId };
}

import { ExternalAgentEventType } from "../../../../../../shared/agent/external-agent-event-type.ts";
import { type PlainRecord, recordOf } from "../../../../../../shared/values.ts";
import { maskSecrets } from "../../../../libs/mask-secrets.ts";
import type { CodexNotification } from "../client/codex-app-server-client.ts";

export interface CodexEvent {
  readonly type: ExternalAgentEventType;
  readonly fields: Readonly<PlainRecord>;
}

/** What a notification says in the words that hold for all programs. Most say nothing that matters here. */
export function mapCodexNotification({ method, params }: CodexNotification): CodexEvent | undefined {
  const details = recordOf(params);
  switch (method) {
    case "turn/started":
      return {
        type: ExternalAgentEventType.TURN_STARTED,
        fields: { vendorTurnId: textOrUndefined(recordOf(details.turn).id) },
      };
    case "item/agentMessage/delta":
      return {
        type: ExternalAgentEventType.CONTENT_DELTA,
        fields: {
          delta: textOrUndefined(details.delta) ?? "",
          vendorTurnId: textOrUndefined(details.turnId),
          vendorItemId: textOrUndefined(details.itemId),
        },
      };
    case "turn/completed":
      return mapTurnEnd(recordOf(details.turn));
    case "warning":
    case "configWarning":
    case "deprecationNotice":
      return {
        type: ExternalAgentEventType.WARNING,
        fields: { diagnosticCode: method, detail: maskSecrets(JSON.stringify(details)) },
      };
    case "error":
      return {
        type: ExternalAgentEventType.ERROR,
        fields: { diagnosticCode: "codex_error", detail: maskSecrets(JSON.stringify(details)) },
      };
    default:
      return undefined;
  }
}

/** Whether a message of the answer is whole. */
export const endsMessage = ({ method, params }: CodexNotification): boolean =>
  method === "item/completed" && recordOf(recordOf(params).item).type === "agentMessage";

/** Whether the connection was lost, and what was being written is asked for again. */
export const beginsAnew = ({ method, params }: CodexNotification): boolean =>
  method === "error" && recordOf(params).willRetry === true;

function mapTurnEnd({ id, status, error, durationMs }: PlainRecord): CodexEvent {
  const vendorTurnId = textOrUndefined(id);
  if (status === "cancelled" || status === "interrupted") {
    return {
      type: ExternalAgentEventType.TURN_CANCELLED,
      fields: { terminalReason: "cancelled", vendorTurnId },
    };
  }
  if (status !== "failed") {
    return {
      type: ExternalAgentEventType.TURN_COMPLETED,
      fields: { terminalReason: "completed", vendorTurnId, durationMs },
    };
  }
  const { type, message } = recordOf(error);
  const diagnosticCode = textOrUndefined(type) ?? "codex_turn_failed";
  const detail = textOrUndefined(message) ?? textOrUndefined(type);
  return {
    type: ExternalAgentEventType.TURN_FAILED,
    fields: {
      terminalReason: "runtime_error",
      vendorTurnId,
      diagnosticCode,
      // Whoever refuses a key likes to repeat it.
      ...(detail !== undefined && { detail: maskSecrets(detail) }),
    },
  };
}

const textOrUndefined = (value: unknown): string | undefined =>
  typeof value === "string" ? value : undefined;

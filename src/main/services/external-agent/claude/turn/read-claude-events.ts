import { ExternalAgentEventType } from "../../../../../../shared/agent/external-agent-event-type.ts";
import { isRecord } from "../../../../libs/parse-record.ts";
import type { ClaudeQuery } from "../client/claude-agent-client.ts";
import { type ClaudeEvent, mapClaudeMessage } from "./map-claude-message.ts";

export interface ClaudeSessionEvent extends ClaudeEvent {
  readonly sessionId?: string;
}

/** All that the program says. One answer may come in several messages, as before and after a search. */
export async function* readClaudeEvents(query: ClaudeQuery): AsyncGenerator<ClaudeSessionEvent> {
  let hasText = false;
  let isNewMessage = false;
  for await (const message of query) {
    if (!isRecord(message)) continue;
    const { event, session_id } = message;
    const session = typeof session_id === "string" && session_id ? { sessionId: session_id } : {};
    if (isRecord(event) && event.type === "message_start") isNewMessage = hasText;
    for (const { type, fields } of mapClaudeMessage(message)) {
      if (type === ExternalAgentEventType.CONTENT_DELTA) {
        if (isNewMessage) yield { type, fields: { ...fields, delta: "\n\n" }, ...session };
        isNewMessage = false;
        hasText = true;
      }
      yield { type, fields, ...session };
    }
  }
}

import { ExternalAgentEventType } from "../../../../../../shared/agent/external-agent-event-type.ts";
import { isRecord, type PlainRecord } from "../../../../libs/parse-record.ts";
import { flattenContentText } from "../../prompt/flatten-content-text.ts";
import type { ClaudeQuery } from "../client/claude-agent-client.ts";
import { type ClaudeEvent, mapClaudeMessage } from "./map-claude-message.ts";

export interface ClaudeSessionEvent extends ClaudeEvent {
  readonly sessionId?: string | undefined;
}

/** All that the program says. One answer may come in several messages, as before and after a search. */
export async function* readClaudeEvents(query: ClaudeQuery): AsyncGenerator<ClaudeSessionEvent> {
  const idsInPieces = new Set<string>();
  let messageId: string | undefined;
  let lastTextId: string | undefined;
  for await (const message of query) {
    if (!isRecord(message)) continue;
    const sessionId = readText(message, "session_id");
    const startedId = readText(asRecord(message.event).message, "id");
    if (startedId) idsInPieces.add(startedId);
    const wholeId = readWholeMessageId(message);
    const isNews = wholeId !== undefined && !idsInPieces.has(wholeId);
    messageId = startedId ?? (isNews ? wholeId : messageId);

    for (const { type, fields } of isNews ? mapWholeMessage(message) : mapClaudeMessage(message)) {
      if (type === ExternalAgentEventType.CONTENT_DELTA) {
        const isApart = lastTextId !== undefined && lastTextId !== messageId;
        if (isApart) yield { type, fields: { ...fields, delta: "\n\n" }, sessionId };
        lastTextId = messageId;
      }
      yield { type, fields, sessionId };
    }
  }
}

/** Complaints of the program itself have a model of that name, and come with the result as well. */
function readWholeMessageId({ type, message }: PlainRecord): string | undefined {
  const isAnswer = type === "assistant" && readText(message, "model") !== "<synthetic>";
  return isAnswer ? readText(message, "id") : undefined;
}

/** After a failed connection the program may ask for the answer in one piece, and nothing else comes of it. */
function mapWholeMessage({ message, uuid }: PlainRecord): ClaudeEvent[] {
  const delta = flattenContentText(asRecord(message).content);
  return delta ? [{ type: ExternalAgentEventType.CONTENT_DELTA, fields: { delta, vendorItemId: uuid } }] : [];
}

const asRecord = (value: unknown): PlainRecord => (isRecord(value) ? value : {});

function readText(holder: unknown, name: string): string | undefined {
  const value = asRecord(holder)[name];
  return typeof value === "string" && value !== "" ? value : undefined;
}

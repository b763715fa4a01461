import { ExternalAgentEventType } from "../../../../../../shared/agent/external-agent-event-type.ts";
import { isRecord, type PlainRecord, recordOf } from "../../../../../../shared/values.ts";
import { flattenContentText } from "../../prompt/flatten-content-text.ts";
import { AnswerText } from "../../runtime/answer-text.ts";
import type { ClaudeQuery } from "../client/claude-agent-client.ts";
import { type ClaudeEvent, mapClaudeMessage } from "./map-claude-message.ts";

export interface ClaudeSessionEvent extends ClaudeEvent {
  readonly sessionId?: string | undefined;
}

/** All that the program says. One answer may come in several messages, as before and after a search. */
export async function* readClaudeEvents(query: ClaudeQuery): AsyncGenerator<ClaudeSessionEvent> {
  const idsInPieces = new Set<string>();
  const answer = new AnswerText();
  const blockStarts = new Map<unknown, number>();
  let messageId: string | undefined;
  for await (const message of query) {
    if (!isRecord(message)) continue;
    const sessionId = readText(message, "session_id");
    const startedId = readText(recordOf(message.event).message, "id");
    if (startedId) idsInPieces.add(startedId);
    const wholeId = readWholeMessageId(message);
    const isNews = wholeId !== undefined && !idsInPieces.has(wholeId);
    messageId = startedId ?? (isNews ? wholeId : messageId);
    followBlocks(message, answer, blockStarts);

    for (const { type, fields } of isNews ? mapWholeMessage(message) : mapClaudeMessage(message)) {
      const isText = type === ExternalAgentEventType.CONTENT_DELTA;
      const words = isText ? answer.write(messageId, String(fields.delta)) : [{}];
      for (const each of words) yield { type, fields: { ...fields, ...each }, sessionId };
    }
  }
}

/** After a lost connection, the next message goes on behind those blocks of this one that the program keeps. */
function followBlocks(
  { event, abandoned_blocks: abandoned }: PlainRecord,
  answer: AnswerText,
  starts: Map<unknown, number>,
): void {
  const { type, index } = recordOf(event);
  if (type === "message_start") {
    answer.finish();
    starts.clear();
  }
  if (type === "content_block_start") starts.set(index, answer.length);
  if (isRecord(abandoned)) answer.breakOff(starts.get(abandoned.from_block_index) ?? answer.length);
}

/** Complaints of the program itself have a model of that name, and come with the result as well. */
function readWholeMessageId({ type, message }: PlainRecord): string | undefined {
  const isAnswer = type === "assistant" && readText(message, "model") !== "<synthetic>";
  return isAnswer ? readText(message, "id") : undefined;
}

/** After a failed connection the program may ask for the answer in one piece, and nothing else comes of it. */
function mapWholeMessage({ message, uuid }: PlainRecord): ClaudeEvent[] {
  const delta = flattenContentText(recordOf(message).content);
  return delta ? [{ type: ExternalAgentEventType.CONTENT_DELTA, fields: { delta, vendorItemId: uuid } }] : [];
}

function readText(holder: unknown, name: string): string | undefined {
  const value = recordOf(holder)[name];
  return typeof value === "string" && value !== "" ? value : undefined;
}

import type { AssistantModelMessage, ModelMessage, TextPart, UserModelMessage } from "ai";
import type { HistoryMessage } from "../../memory/history/checkpoints/checkpoint-summarizer.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";
import { encloseQuotes, toReferenceMessages } from "./reference-texts.ts";

export interface ConversationParts {
  /** The oldest message first. Summaries and other system texts may be among them. */
  readonly history: readonly HistoryMessage[];
  /** What is to be known besides. */
  readonly referenceTexts: readonly string[];
  /** What the user has attached, then what they ask. */
  readonly question: readonly UserModelMessage[];
}

type Turn = UserModelMessage | AssistantModelMessage;

const EARLIER_QUESTION = "[An earlier message, which is left out here]";
const NO_ANSWER: Turn = { role: "assistant", content: "[There was no answer to this.]" };

/** What a model reads: all that it should know first, then both sides by turns, and the question at the end. */
export function assembleConversation({
  history,
  referenceTexts,
  question,
}: ConversationParts): ModelMessage[] {
  const said = history.map(({ role, content }) => ({ role, text: messageContentToText(content) }));
  const summaries = said.filter(({ role }) => role === "system").map(({ text }) => text);
  const earlier = said.flatMap(({ role, text }): Turn[] =>
    role === "system" || text.trim() === ""
      ? []
      : [{ role, content: role === "user" ? encloseQuotes(text) : text }],
  );
  const turns = takeTurns([...beginWithUser(earlier).flatMap(endWithAnswer), ...question]);
  return [...toReferenceMessages([...summaries, ...referenceTexts], turns), ...turns];
}

function beginWithUser(turns: readonly Turn[]): readonly Turn[] {
  return turns[0]?.role === "assistant" ? [{ role: "user", content: EARLIER_QUESTION }, ...turns] : turns;
}

/** A question whose answer has failed is over: it would else be one with the next. */
const endWithAnswer = (turn: Turn, index: number, turns: readonly Turn[]): Turn[] =>
  turn.role === "user" && turns[index + 1]?.role !== "assistant" ? [turn, NO_ANSWER] : [turn];

/** Some models refuse two messages of the same side in a row. */
function takeTurns(messages: readonly Turn[]): Turn[] {
  const turns: Turn[] = [];
  for (const message of messages) {
    const last = turns.at(-1);
    if (last?.role === message.role) turns[turns.length - 1] = join(last, message);
    else turns.push(message);
  }
  return turns;
}

function join(one: Turn, other: Turn): Turn {
  const { role } = one;
  const content =
    typeof one.content === "string" && typeof other.content === "string"
      ? `${one.content}\n\n${other.content}`
      : [...toParts(one), ...toParts(other)];
  return { role, content } as Turn;
}

function toParts({ content }: Turn): readonly unknown[] {
  return typeof content === "string" ? [{ type: "text", text: content } satisfies TextPart] : content;
}

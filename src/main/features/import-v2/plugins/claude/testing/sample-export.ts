import { type ClaudeMessage, readConversation } from "../export-records.ts";

export type RawMessage = Readonly<Record<string, unknown>>;

const FIRST_TIME = Date.UTC(2025, 2, 10, 9);

export const isoTime = (minute: number): string => new Date(FIRST_TIME + minute * 60_000).toISOString();

export const text = (content: string) => ({ type: "text", text: content });

/** A message as an export holds it. What it says may be given as a text. */
export function rawMessage({ content, ...fields }: RawMessage): RawMessage {
  return {
    uuid: "m",
    sender: "assistant",
    text: typeof content === "string" ? content : "",
    content: typeof content === "string" ? [text(content)] : content,
    created_at: isoTime(0),
    updated_at: isoTime(0),
    attachments: [],
    files: [],
    ...fields,
  };
}

/** A conversation whose messages are questions and answers in turn. */
export function rawConversation(uuid: string, messages: readonly RawMessage[], fields: RawMessage = {}) {
  return {
    uuid,
    name: `About ${uuid}`,
    summary: "",
    account: { uuid: "a1" },
    created_at: isoTime(0),
    updated_at: isoTime(60),
    chat_messages: messages.map((message, index) =>
      rawMessage({
        uuid: `${uuid}-m${index}`,
        sender: index % 2 === 0 ? "human" : "assistant",
        created_at: isoTime(index),
        updated_at: isoTime(index),
        ...message,
      }),
    ),
    ...fields,
  };
}

export function message(fields: RawMessage): ClaudeMessage {
  return readConversation({ chat_messages: [rawMessage(fields)] }, 1).chat_messages[0]!;
}

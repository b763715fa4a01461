import { type PlainRecord, recordOf, textOf } from "../../values.ts";
import { type AnnotatedText, attributesOf } from "../annotated-text.ts";

/** Of chats between people, and with assistants. */
const MESSAGES: readonly unknown[] = ["Message", "Turn"];

/** Files that somebody sent with a message, or instead of one: its text doesn't have them. */
export const nameSentFiles = ({ blocks }: AnnotatedText, { entity }: PlainRecord): string[] =>
  MESSAGES.includes(recordOf(entity).type)
    ? blocks
        .filter((block) => block.type === "media" && attributesOf(block).source === "metadata")
        .map(attributesOf)
        .map(({ filename, alt }) => `![[${textOf(filename) || textOf(alt) || "File"}]]`)
    : [];

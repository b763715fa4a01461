import { type PlainRecord, recordOf, textOf } from "../../values.ts";
import { type AnnotatedText, attributesOf } from "../annotated-text.ts";

/** Of chats between people, and with assistants. */
const MESSAGES: readonly unknown[] = ["Message", "Turn"];

/** By the attributes of its place in a text. */
export const nameFile = ({ filename, alt }: PlainRecord): string =>
  `![[${textOf(filename) || textOf(alt) || "File"}]]`;

/** Files that somebody sent with a message, or instead of one: its text doesn't have them. */
export const nameSentFiles = ({ blocks }: AnnotatedText, { entity }: PlainRecord): string[] =>
  MESSAGES.includes(recordOf(entity).type)
    ? blocks
        .filter((block) => block.type === "media" && attributesOf(block).source === "metadata")
        .map((block) => nameFile(attributesOf(block)))
    : [];

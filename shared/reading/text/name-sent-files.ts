import { type PlainRecord, recordOf, textOf } from "../../values.ts";
import { type AnnotatedText, attributesOf } from "../annotated-text.ts";

/** Files that somebody sent with a message, or instead of one: its text doesn't have them. */
export const nameSentFiles = ({ blocks }: AnnotatedText, { entity }: PlainRecord): string[] =>
  recordOf(entity).type === "Message"
    ? blocks
        .filter((block) => block.type === "media" && attributesOf(block).source === "metadata")
        .map(attributesOf)
        .map(({ filename, alt }) => `![[${textOf(filename) || textOf(alt) || "File"}]]`)
    : [];

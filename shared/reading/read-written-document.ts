import { filledTextOf, type PlainRecord, parseRecord } from "../values.ts";
import { attributesOf } from "./annotated-text.ts";

/** A document that an assistant had a tool write, below its name: it stands in what the tool was given, which is JSON. */
export function readWrittenDocument(
  content: string,
  [document = {}]: readonly PlainRecord[],
): string | undefined {
  if (document.type !== "artifact") return undefined;
  const given = parseRecord(content);
  const text = filledTextOf(given?.content) ?? filledTextOf(given?.file_text);
  const title = filledTextOf(attributesOf(document).title);
  return text && [title && `**${title}**`, text.trimEnd()].filter(Boolean).join("\n\n");
}

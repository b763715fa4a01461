import { isContactLine, writeContactLine } from "../../../../shared/contacts/contact-line.ts";
import { withoutChatgptSigns } from "../../../../shared/reading/chatgpt-signs.ts";
import { isMarkup } from "../../../../shared/reading/is-markup.ts";
import { isRecord, type PlainRecord, parseRecord, recordOf } from "../../../../shared/values.ts";
import { propertyTextOf } from "./property-text-of.ts";

/** Columns of a block as they are stored. */
export interface StoredWords {
  readonly content: string;
  readonly annotations_text: string | null;
  readonly metadata?: string | null | undefined;
}

export interface SearchedWords {
  /** What the window shows beside the text, an entry in each line. */
  readonly propertyText: string;
  /** The text as one reads it, or null where that is the content. */
  readonly searchedText: string | null;
}

/** By which words a block is found. Whatever writes blocks stores both texts. */
export function searchedWordsOf({ content, annotations_text, metadata }: StoredWords): SearchedWords {
  const record = parseRecord(metadata) ?? {};
  // SQLite also keeps bytes in a column for texts.
  const stored = String(content);
  const text = readText(stored, String(annotations_text ?? ""), record);
  return { propertyText: propertyTextOf(record), searchedText: text === stored ? null : text };
}

function readText(content: string, written: string, metadata: PlainRecord): string {
  if (metadata.blockType === "frontmatter") return readProperties(metadata.parsed) ?? content;
  if (isContactLine(metadata)) return writeContactLine(metadata) || content;
  const { datasource } = recordOf(metadata.processed_data);
  if (datasource === "chatgpt") return withoutChatgptSigns(content);
  if (!written || !isMarkup(content, metadata)) return content;
  // Its marks stand where paragraphs, cells and pictures begin.
  return written.replaceAll("\uFFFC", "\n").trim();
}

/** Of the properties at the top of a note only the values, each in a line of its own. */
function readProperties(properties: unknown): string | undefined {
  return isRecord(properties) ? Object.values(properties).flatMap(listValues).join("\n") : undefined;
}

function listValues(value: unknown): string[] {
  if (typeof value === "string" || typeof value === "number") return [String(value)];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(listValues) : [];
}

import { isRecord, type PlainRecord, parseRecord } from "../../../../shared/values.ts";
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
export function searchedWordsOf(block: StoredWords): SearchedWords {
  return { propertyText: propertyTextOf(block.metadata), searchedText: searchedTextOf(block) };
}

function searchedTextOf({ content, annotations_text: written, metadata }: StoredWords): string | null {
  if (!written || !mayBeMarkup(content) || !isMarkup(content, parseRecord(metadata))) return null;
  // Its marks stand where paragraphs, cells and pictures begin.
  return written.replaceAll("\uFFFC", "\n").replace(/^\n+|\n+$/g, "");
}

const mayBeMarkup = (content: string): boolean =>
  content.startsWith('{"text":') ||
  content.startsWith("<") ||
  content.includes("&") ||
  content.includes("//t.co/");

/** Some notes and saved articles are markup. In posts and messages, X has escaped signs and shortened links. */
function isMarkup(content: string, metadata: PlainRecord | undefined): boolean {
  if (content.startsWith('{"text":')) return true;
  const source = isRecord(metadata?.processed_data) ? metadata.processed_data.datasource : undefined;
  if (content.startsWith("<")) return metadata?.format === "enml" || source === "readwise-reader";
  return source === "x-twitter";
}

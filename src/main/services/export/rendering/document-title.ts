import { readText } from "../../../../../shared/reading/read-text.ts";
import { writeText } from "../../../../../shared/reading/write-text.ts";
import { isRecord } from "../../../../../shared/values.ts";
import type { RootRow } from "../working-database/rows.ts";
import { firstCharacters } from "./first-characters.ts";
import { isKnownByTitle } from "./is-known-by-title.ts";
import { firstText, parseProjectionMetadata } from "./projection/projection-metadata.ts";

export type TitledRow = Omit<RootRow, "folder">;

/** As long as note apps take it. */
const WHOLE_TITLE = /^.{1,255}$/;
const LONGEST_BEGINNING_CHARS = 120;

/** What an entry is called, in the name of its file and in its text, whatever the format: as the window shows it. */
export function documentTitle(root: TitledRow, metadata = parseProjectionMetadata(root.metadata)): string {
  const { processedData, raw } = metadata;
  const { title, name, conversationTitle, conversation_title } = processedData;
  const given = firstText(title, name, conversationTitle, conversation_title, raw?.title, raw?.name);
  if (given !== undefined) return given.trim().replace(/\s*[\r\n]+\s*/g, " ");
  const text = writeAsTitle(root);
  if (WHOLE_TITLE.test(text)) return text;
  const [line = ""] = text.split(/[\r\n]/, 1);
  const beginning = firstCharacters(line.trim(), LONGEST_BEGINNING_CHARS);
  return beginning || titleWithoutText(root, raw?.entity);
}

/** What is crossed out or raised has its signs, as in the lists of the window. */
export function writeAsTitle(row: Omit<TitledRow, "_id" | "source_uid">): string {
  const { annotations_text, annotations_blocks, annotations_marks, content } = row;
  // Most titles are mere text, and there can be a hundred thousand.
  const isAnnotated = [annotations_blocks, annotations_marks].some((list) => list && list !== "[]");
  return isAnnotated ? writeText(readText(row), { isLine: true }) : (annotations_text || content).trim();
}

function titleWithoutText(root: TitledRow, entity: unknown): string {
  const properties = isRecord(entity) && isRecord(entity.properties) ? entity.properties : {};
  const { title, subject, name, display_name, url } = properties;
  const told = firstText(title, subject, name, display_name, url);
  return told?.trim() ?? (isKnownByTitle(root) ? "Untitled" : root.source_uid || `Block ${root._id}`);
}

import { isRecord } from "../../../../../shared/values.ts";
import type { SourceBlockRow } from "../working-database/rows.ts";
import { firstCharacters } from "./first-characters.ts";
import { isKnownByTitle } from "./is-known-by-title.ts";
import { firstText, parseProjectionMetadata, plainTextOf } from "./projection/projection-metadata.ts";

export type TitledRow = Pick<
  SourceBlockRow,
  "_id" | "source_uid" | "content" | "metadata" | "annotations_text"
>;

/** As long as note apps take it. */
const WHOLE_TITLE = /^.{1,255}$/;
const LONGEST_BEGINNING_CHARS = 120;

/** What an entry is called, in the name of its file and in its text, whatever the format: as the window shows it. */
export function documentTitle(root: TitledRow, metadata = parseProjectionMetadata(root.metadata)): string {
  const { processedData, raw } = metadata;
  const { title, name, conversationTitle, conversation_title } = processedData;
  const given = firstText(title, name, conversationTitle, conversation_title, raw?.title, raw?.name);
  if (given !== undefined) return given.trim().replace(/\s*[\r\n]+\s*/g, " ");
  const text = plainTextOf(root);
  if (WHOLE_TITLE.test(text)) return text;
  const [line = ""] = text.split(/[\r\n]/, 1);
  const beginning = firstCharacters(line.trim(), LONGEST_BEGINNING_CHARS);
  return beginning || titleWithoutText(root, raw?.entity);
}

function titleWithoutText(root: TitledRow, entity: unknown): string {
  const properties = isRecord(entity) && isRecord(entity.properties) ? entity.properties : {};
  const { title, subject, name, display_name, url } = properties;
  const told = firstText(title, subject, name, display_name, url);
  return told?.trim() ?? (isKnownByTitle(root) ? "Untitled" : root.source_uid || `Block ${root._id}`);
}

import { unreadLinesOf } from "../../../../../../shared/reading/unread-parts.ts";
import { type PlainRecord, parseRecord, recordOf } from "../../../../../../shared/values.ts";
import { readRow } from "../../../../database/vault/readable-content.ts";
import type { OffsetContent } from "../../../../features/import-v2/framework/offset-content.ts";
import type { PluginBlockOutput } from "../../../../features/import-v2/framework/plugin-block-output.ts";
import { kestruneBlockParser, plainBlockText } from "../../../../features/import-v2/parsing/parse-block.ts";
import { textDatasourceOf } from "../../../../features/import-v2/parsing/text-datasource.ts";

/** The text of a table holds theirs. */
const PARTS_OF_TABLES: readonly unknown[] = ["table-row", "table-cell"];

/** A piece of a document as an importer has made it, in the words in which models read it once it lies in the vault. */
export function readBlock(
  { content, container, metadata = {} }: PluginBlockOutput,
  datasource: string,
): string {
  const json = JSON.stringify(metadata);
  const stored = parseRecord(json) ?? {};
  // The document itself is called like its file.
  if (container === null) return unreadLinesOf(stored).join("\n");
  if (PARTS_OF_TABLES.includes(recordOf(stored.processed_data).blockType)) return "";
  const { text, blocks, marks } = parse(content, datasource, stored);
  return readRow([content, null, text, JSON.stringify(blocks), JSON.stringify(marks), json]) ?? "";
}

export const joinTexts = (texts: readonly string[]): string =>
  texts.filter((text) => text.trim()).join("\n\n");

function parse(content: string, datasource: string, metadata: PlainRecord): OffsetContent {
  try {
    return kestruneBlockParser(content, textDatasourceOf(metadata) ?? datasource, metadata);
  } catch {
    return plainBlockText(content);
  }
}

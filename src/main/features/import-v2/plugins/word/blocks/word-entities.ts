import { posix } from "node:path";
import type { BlockMetadata } from "../../../framework/block-metadata.ts";
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { columnCountOf } from "../model/parsed-docx.ts";
import type {
  WordDocumentAst,
  WordNoteNode,
  WordParagraphNode,
  WordRun,
  WordTableCellNode,
  WordTableNode,
  WordTableRowNode,
} from "../model/word-document-ast.ts";

type Entity = NonNullable<BlockMetadata["entity"]>;

/** Chinese and Japanese stand without spaces: Word counts each of their characters. */
const WORDS = /[\u3040-\u30FF\u3400-\u9FFF\uF900-\uFAFF]|[^\s\u3040-\u30FF\u3400-\u9FFF\uF900-\uFAFF]+/g;

export const wordCount = (text: string): number => text.match(WORDS)?.length ?? 0;

export function createDocumentEntity(ast: WordDocumentAst, title: string, filePath: string): Entity {
  const { author, created, modified, wordCount: toldWordCount } = ast.metadata;
  const paragraphs = ast.body.filter((node) => node.type === "wordParagraph");
  const tables = ast.body.filter((node) => node.type === "wordTable");
  const words = toldWordCount ?? paragraphs.reduce((total, { text }) => total + wordCount(text), 0);
  return {
    type: EntityType.Document,
    subtype: DatasourceSubtypes.WordDoc.document,
    properties: {
      title,
      ...(author && { author }),
      ...(created && { created_at: created.toISOString() }),
      ...(modified && { updated_at: modified.toISOString() }),
      file_type: "docx",
      file_name: posix.basename(filePath.replaceAll("\\", "/")),
      word_count: words,
      has_extracted_text: true,
      paragraph_count: paragraphs.length,
      table_count: tables.length,
      media_count: ast.packageSummary.mediaCount,
      has_lists: paragraphs.some(({ list }) => list),
      has_headings: paragraphs.some(({ headingLevel }) => headingLevel),
      has_tables: tables.length > 0,
      fidelity_target: "editor",
    },
  };
}

export function createParagraphEntity(paragraph: WordParagraphNode, sequence: number): Entity {
  const { text, runs, headingLevel, list, styleId, styleName } = paragraph;
  return blockEntity(paragraphVariant(paragraph), {
    block_index: sequence,
    word_count: wordCount(text),
    character_count: text.length,
    has_formatting: runs.some(isFormatted),
    ...(headingLevel && { heading_level: headingLevel }),
    ...(list && { list_id: String(list.listId), list_level: list.level, list_type: list.markerType }),
    ...(styleId && { style_id: styleId }),
    ...(styleName && { style_name: styleName }),
  });
}

export function createTableEntity({ text, rows }: WordTableNode, sequence: number): Entity {
  return blockEntity("table", {
    block_index: sequence,
    word_count: wordCount(text),
    character_count: text.length,
    has_formatting: true,
    table_rows: rows.length,
    table_columns: columnCountOf(rows),
    has_header_row: rows.some(({ isHeaderRow }) => isHeaderRow),
    column_headers: (rows[0]?.cells ?? []).map((cell) => cell.text),
  });
}

export function createTableRowEntity({ rowIndex, cells, isHeaderRow }: WordTableRowNode): Entity {
  return blockEntity("table-row", {
    block_index: rowIndex,
    row_index: rowIndex,
    word_count: wordCount(cells.map(({ text }) => text).join(" ")),
    cell_count: cells.length,
    is_header_row: isHeaderRow,
  });
}

export function createTableCellEntity(cell: WordTableCellNode): Entity {
  const { cellIndex, rowIndex, text, paragraphs, colSpan } = cell;
  return blockEntity("table-cell", {
    block_index: cellIndex,
    column_index: cellIndex,
    word_count: wordCount(text),
    character_count: text.length,
    has_formatting: paragraphs.some(({ runs }) => runs.some(isFormatted)),
    row_index: rowIndex,
    ...(colSpan && { cell_column_span: colSpan }),
  });
}

export function createNoteEntity({ kind, label, text, author }: WordNoteNode, sequence: number): Entity {
  return blockEntity(kind, {
    block_index: sequence,
    word_count: wordCount(text),
    character_count: text.length,
    label,
    ...(author && { author }),
  });
}

export function paragraphVariant({ headingLevel, list }: WordParagraphNode): string {
  if (headingLevel) return "heading";
  return list ? "list-item" : "paragraph";
}

export function isFormatted({ formatting }: Pick<WordRun, "formatting">): boolean {
  const { bold, italic, underline, strikethrough, highlight } = formatting;
  return bold || italic || underline || strikethrough || highlight !== "";
}

const blockEntity = (variant: string, properties: Entity["properties"]): Entity => ({
  type: EntityType.DocumentBlock,
  subtype: DatasourceSubtypes.WordDoc.block,
  variant,
  properties: properties!,
});

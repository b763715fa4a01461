import type { BlockMetadata } from "../../../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { ParagraphStyleType } from "../../../parsing/domain-trees/apple-notes-paragraph.ts";
import { type CharacterRun, type NoteParagraph, replaceRuns } from "../body/note-paragraph.ts";
import type { NoteTable } from "../body/note-reader.ts";
import { generateContentBlockSourceUid, hashLineContent } from "../content-line-uid.ts";
import type { AttachmentComponent } from "../entities/attachment-entities.ts";
import {
  createContentBlockOriginal,
  extractContentBlockEntity,
  extractTableEntity,
} from "../entities/note-entities.ts";
import { type AttachmentRow, type NoteRow, TABLE_TYPE } from "../source/notes-rows.ts";
import { writeTable } from "../tables/write-table.ts";
import { writeParagraph } from "./write-paragraph.ts";

export interface NoteContent {
  readonly note: NoteRow;
  readonly noteBlock: PluginBlockOutput;
  readonly paragraphs: readonly NoteParagraph[];
  readonly attachments: readonly AttachmentRow[];
  readonly components: readonly AttachmentComponent[];
  /** By the identifiers of their attachments. */
  readonly tables: ReadonlyMap<string, NoteTable>;
}

interface TableOfNote {
  readonly attachment: AttachmentRow;
  readonly table: NoteTable;
}

/** The paragraphs and tables of one note, in their order. */
export class ContentBlocks {
  readonly blocks: PluginBlockOutput[] = [];
  readonly counts = { contentBlocksCreated: 0, tablesProcessed: 0 };
  readonly #content: NoteContent;
  readonly #attachments: ReadonlyMap<string | null, AttachmentRow>;
  /** How often a text has been there. */
  readonly #repetitions = new Map<string, number>();
  #isApart = true;

  constructor(content: NoteContent) {
    this.#content = content;
    this.#attachments = new Map(content.attachments.map((row) => [row.ZIDENTIFIER, row]));
    for (const paragraph of content.paragraphs) this.#add(paragraph);
  }

  /** Tables are blocks of their own, even if they share a line with something else. */
  #add(paragraph: NoteParagraph): void {
    const tables: TableOfNote[] = [];
    const rest = replaceRuns(paragraph, (run) => {
      const attachment = this.#attachments.get(run.attachmentIdentifier ?? "");
      if (attachment?.ZTYPEUTI !== TABLE_TYPE) return [run];
      const table = this.#content.tables.get(attachment.ZIDENTIFIER ?? "");
      if (!table) return toSummary(run, attachment);
      if (table.rowCount > 0) tables.push({ attachment, table });
      return [];
    });
    if (rest.characterRuns.length > 0 || paragraph.characterRuns.length === 0) this.#addParagraph(rest);
    for (const table of tables) this.#addTable(table, paragraph.paragraphIndex);
  }

  #addParagraph({ isNamedWithoutLastLine, ...paragraph }: NoteParagraph): void {
    const { note, noteBlock, components } = this.#content;
    const { text } = paragraph;
    const hash = hashLineContent(isNamedWithoutLastLine ? text.slice(0, text.lastIndexOf("\n")) : text);
    const repetition = this.#repetitions.get(hash) ?? 0;
    this.#repetitions.set(hash, repetition + 1);
    const uid = generateContentBlockSourceUid(noteBlock.source_uid, hash, repetition);
    const shown = new Set(paragraph.characterRuns.map(({ attachmentIdentifier }) => attachmentIdentifier));
    const own = components.filter(({ entity_properties }) =>
      shown.has(entity_properties.attachment_identifier),
    );
    // Nobody has to search or embed an empty line.
    const content = paragraph.text === "" ? "" : JSON.stringify(paragraph);
    this.#write(uid, content, paragraph.paragraphIndex, {
      ...extractContentBlockEntity(paragraph, noteBlock.source_uid),
      original: createContentBlockOriginal(paragraph, note),
      ...(own.length > 0 && { component_entities: own.map((each) => ({ ...each, source: "content" })) }),
      ...describeStyle(paragraph),
      gapBefore: this.#isApart,
      ...(content && { rawContent: writeParagraph(paragraph) }),
    });
    this.counts.contentBlocksCreated += 1;
    this.#isApart = paragraph.text === "";
  }

  #addTable({ attachment, table }: TableOfNote, sequence: number): void {
    const uid = `${this.#content.noteBlock.source_uid}-table-${attachment.ZIDENTIFIER}`;
    this.#write(uid, writeTable(table.cells), sequence, {
      ...extractTableEntity(attachment, table),
      blockType: "table",
      processed_data: { parserDatasource: "markdown" },
    });
    this.counts.tablesProcessed += 1;
    this.#isApart = true;
  }

  #write(source_uid: string, content: string, sequence: number, metadata: BlockMetadata): void {
    const { source_uid: container, ctime, mtime } = this.#content.noteBlock;
    this.blocks.push({
      source_uid,
      content,
      ctime,
      mtime,
      container,
      sequence,
      metadata,
      structure_type: "sequence",
      is_boundary: false,
      is_entry: false,
    });
  }
}

/** Notes keeps the texts of a table beside it, for its own search. */
const toSummary = (run: CharacterRun, { ZSUMMARY }: AttachmentRow): CharacterRun[] =>
  ZSUMMARY ? [{ ...run, text: ZSUMMARY.trim(), isAttachmentPlaceholder: false }] : [run];

const HEADING_LEVELS: ReadonlyMap<number, number> = new Map([
  [ParagraphStyleType.TITLE, 1],
  [ParagraphStyleType.HEADING, 2],
  [ParagraphStyleType.SUBHEADING, 3],
]);

/** Readers of documents go by it. */
function describeStyle({ paragraphStyle, indent = 0 }: NoteParagraph): { blockType: string; depth?: number } {
  const level = HEADING_LEVELS.get(paragraphStyle);
  if (level !== undefined) return { blockType: "heading", depth: level };
  if (paragraphStyle === ParagraphStyleType.MONOSPACED) return { blockType: "code" };
  if (paragraphStyle < ParagraphStyleType.DOTTED_LIST) return { blockType: "paragraph" };
  return { blockType: "listItem", depth: indent };
}

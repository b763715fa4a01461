/*
 * Fetches the stored body of a note, decodes it and turns it into paragraphs whose placeholders
 * are resolved. A caller gets the decoded body first and hands it back for the paragraphs; tables
 * are then looked up by the identifiers in those paragraphs. Note texts and table cells take the
 * same private path: split, join, number, perhaps drop formatting, resolve. The counters are
 * shared by all calls on one reader, so reading a body twice counts it twice.
 */
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { AppleNotesPluginConfig } from "../apple-notes-plugin-config.ts";
import type { NotesDatabase } from "../source/notes-database.ts";
import {
  type AttachmentRow,
  type InlineAttachmentRow,
  type NoteRow,
  TABLE_TYPE,
} from "../source/notes-rows.ts";
import { type DecodedTable, decodeMergeableTable } from "../tables/decode-mergeable-table.ts";
import type { TableCell } from "../tables/write-table.ts";
import { decodeAppleNotesDataComplete, decodeText, type NoteDecodeResult } from "./decode-note.ts";
import { joinEqualRuns } from "./join-equal-runs.ts";
import type { NoteParagraph } from "./note-paragraph.ts";
import { numberListItems } from "./number-list-items.ts";
import { resolveInlineAttachments } from "./resolve-inline-attachments.ts";
import { splitIntoParagraphs } from "./split-into-paragraphs.ts";

export interface NoteBody {
  readonly decoded: NoteDecodeResult;
  readonly isLocked: boolean;
}

/**
 * The decoded table with each cell's text as paragraphs, in the same rows and columns.
 */
export interface NoteTable extends DecodedTable {
  readonly cells: readonly (readonly TableCell[])[];
}

/** Reads the texts of notes, with what their placeholders stand for. */
export class NoteReader {
  readonly decodeStats = { successfulDecodes: 0, failedDecodes: 0, fallbackToSnippet: 0 };
  readonly #database: NotesDatabase;
  readonly #preservesFormatting: boolean;
  readonly #context: Pick<PluginContext, "knownBlocks">;

  constructor(
    database: NotesDatabase,
    { preserveFormatting }: Pick<AppleNotesPluginConfig, "preserveFormatting">,
    context: Pick<PluginContext, "knownBlocks">,
  ) {
    this.#database = database;
    this.#preservesFormatting = preserveFormatting;
    this.#context = context;
  }

  /** Nothing when the database doesn't have it. */
  readBody(note: NoteRow): NoteBody | undefined {
    // Undefined means that there is nothing to read yet, which differs from a body that is there
    // but can't be decoded.
    if (note.ZNOTEDATA === null || note.ZNEEDSINITIALFETCHFROMCLOUD === 1) return undefined;
    const row = this.#database.findBody(note.Z_PK);
    if (!row?.ZDATA?.length) return undefined;
    // Either column is enough. The decoder refuses such a body without trying, so a locked note
    // counts among the failed ones.
    const isEncrypted = Boolean(row.ZCRYPTOINITIALIZATIONVECTOR ?? row.ZCRYPTOTAG);
    const decoded = decodeAppleNotesDataComplete(row.ZDATA, isEncrypted);
    if (decoded.success) this.decodeStats.successfulDecodes += 1;
    else {
      this.decodeStats.failedDecodes += 1;
      if (note.ZSNIPPET) this.decodeStats.fallbackToSnippet += 1;
    }
    // A note marked as locked is reported so even when its body could be decoded.
    return { decoded, isLocked: isEncrypted || note.ZISLOCKED === 1 };
  }

  /** Of a note that can't be read, only what Notes shows of it in lists; but never in place of what the vault has. */
  readParagraphs(uid: string, note: NoteRow, decoded: NoteDecodeResult): readonly NoteParagraph[] {
    if (decoded.success) return this.#readText(decoded);
    // An empty list means that the vault already has text for this note. The snippet has no runs
    // of its own, and it skips the numbering and the lookup of attachments.
    return this.isKnown(uid) ? [] : splitIntoParagraphs(note.ZSNIPPET ?? "", []);
  }

  /** Whether the vault has some of the note's text. */
  isKnown(uid: string): boolean {
    // Without knownBlocks nothing counts as known, and the snippet is used.
    return (this.#context.knownBlocks?.countChildren(uid) ?? 0) > 0;
  }

  /** The tables that stand in a text, by the identifiers of their attachments. */
  readTables(
    paragraphs: readonly NoteParagraph[],
    attachments: readonly AttachmentRow[],
  ): ReadonlyMap<string, NoteTable> {
    const shown = identifiersIn(paragraphs);
    const tables = new Map<string, NoteTable>();
    for (const { ZIDENTIFIER: id, ZTYPEUTI, ZMERGEABLEDATA1, ZMERGEABLEDATA } of attachments) {
      // The check of the id also keeps out rows without one: the set can hold undefined, from runs
      // that are no attachment.
      if (ZTYPEUTI !== TABLE_TYPE || !id || !shown.has(id)) continue;
      const table = decodeMergeableTable(ZMERGEABLEDATA1 ?? ZMERGEABLEDATA, { attachment: id });
      if (table) tables.set(id, { ...table, cells: this.#readCells(table) });
    }
    return tables;
  }

  #readCells({ rows, bodies }: DecodedTable): NoteTable["cells"] {
    return rows.map((row, rowIndex) =>
      row.map((plainText, columnIndex) => {
        // May be missing for a cell. The plain text of the table then stands in, as it does when
        // the body can't be decoded.
        const body = bodies[rowIndex]![columnIndex];
        const decoded = body && decodeText(body);
        return this.#readText(decoded?.success ? decoded : { plainText, attributeRuns: [] });
      }),
    );
  }

  #readText({
    plainText,
    attributeRuns,
  }: Pick<NoteDecodeResult, "plainText" | "attributeRuns">): readonly NoteParagraph[] {
    // Runs are joined while they still have their formatting, so a bold and a plain stretch stay
    // two runs even if the formatting is dropped next.
    const paragraphs = numberListItems(splitIntoParagraphs(plainText, attributeRuns).map(joinEqualRuns));
    const formatted = this.#preservesFormatting ? paragraphs : paragraphs.map(withoutFormatting);
    return resolveInlineAttachments(formatted, this.#findInlineAttachments(formatted));
  }

  #findInlineAttachments(paragraphs: readonly NoteParagraph[]): Map<string, InlineAttachmentRow> {
    const found = new Map<string, InlineAttachmentRow>();
    for (const identifier of identifiersIn(paragraphs)) {
      // Plain runs put undefined in the set, which is skipped before the database is asked.
      // Identifiers without a row are left out of the map.
      const row = identifier && this.#database.findInlineAttachment(identifier);
      if (row) found.set(identifier, row);
    }
    return found;
  }
}

/**
 * Contains undefined as soon as one run has no attachment, so callers have to allow for it.
 */
export const identifiersIn = (paragraphs: readonly NoteParagraph[]): Set<string | undefined> =>
  new Set(
    paragraphs.flatMap(({ characterRuns }) =>
      characterRuns.map(({ attachmentIdentifier }) => attachmentIdentifier),
    ),
  );

/**
 * Takes away the look of characters only. Links, attachments and the style of the paragraph stay,
 * so headings and lists survive.
 */
const withoutFormatting = (paragraph: NoteParagraph): NoteParagraph => ({
  ...paragraph,
  characterRuns: paragraph.characterRuns.map((run) => ({
    ...run,
    isBold: false,
    isItalic: false,
    isUnderlined: false,
    isStrikethrough: false,
    isSuperscript: false,
    isSubscript: false,
    color: undefined,
    emphasis: undefined,
  })),
});

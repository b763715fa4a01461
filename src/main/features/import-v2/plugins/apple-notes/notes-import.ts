import { APPLE_NOTES } from "../../../../../../shared/datasources/sources/apple-notes.ts";
import { SqliteFetchError } from "../../../../libs/sqlite-fetch-error.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext, PluginWarning } from "../../framework/plugin-context.ts";
import type { BlockWriter } from "../../shared/block-writer.ts";
import { NumberedUids } from "../../shared/numbered-uids.ts";
import { reportFailedEntry } from "../../shared/report-failed-entry.ts";
import type { AppleNotesPluginConfig } from "./apple-notes-plugin-config.ts";
import { AttachmentFiles, type StoredAttachment } from "./attachments/attachment-files.ts";
import { ContentBlocks } from "./blocks/content-blocks.ts";
import { buildFolderBlocks, parentSourceUid } from "./blocks/folder-blocks.ts";
import { buildNoteBlock, noteUidOf } from "./blocks/note-block.ts";
import type { NoteDecodeResult } from "./body/decode-note.ts";
import { identifiersIn, type NoteBody, NoteReader } from "./body/note-reader.ts";
import { placeAttachments } from "./body/place-attachments.ts";
import { type AttachmentComponent, withStoredFile } from "./entities/attachment-entities.ts";
import { extractNoteEntity, hasFormattedRun } from "./entities/note-entities.ts";
import { LockedNotes } from "./locked-notes.ts";
import type { NotesDatabase } from "./source/notes-database.ts";
import {
  type AttachmentRow,
  type FolderRow,
  type MediaRow,
  type NoteRow,
  TABLE_TYPE,
} from "./source/notes-rows.ts";
import type { NotesSource } from "./source/open-source.ts";

const NOTES_BETWEEN_PROGRESS = 50;

/** Makes blocks of all folders and notes. Only one note is in memory at a time. */
export class NotesImport {
  readonly counts = {
    notesProcessed: 0,
    foldersProcessed: 0,
    contentBlocksCreated: 0,
    attachmentsProcessed: 0,
    tablesProcessed: 0,
    errorsEncountered: 0,
  };
  readonly files: AttachmentFiles;
  readonly reader: NoteReader;
  readonly #config: AppleNotesPluginConfig;
  readonly #database: NotesDatabase;
  readonly #writer: BlockWriter;
  readonly #context: PluginContext;
  readonly #uids = new NumberedUids();
  readonly #accountFolders = new Map<number, string>();
  #folders: ReadonlyMap<number, FolderRow> = new Map();
  #ghostsFiltered = 0;
  readonly #lockedNotes = new LockedNotes();

  constructor(
    config: AppleNotesPluginConfig,
    source: NotesSource,
    database: NotesDatabase,
    writer: BlockWriter,
    context: PluginContext,
  ) {
    this.#config = config;
    this.#database = database;
    this.#writer = writer;
    this.#context = context;
    this.reader = new NoteReader(database, config, context);
    const { attachmentSizeLimit: sizeLimit, includeFallbackImages: includeFallback } = config;
    this.files = new AttachmentFiles(source.folders, { sizeLimit, includeFallback }, context);
  }

  async run(): Promise<void> {
    const { emitProgress, cancellationToken } = this.#context;
    const summaries = this.#database.summarizeNotes(this.#config.includeDeleted);
    const total = summaries.reduce((sum, { count }) => sum + count, 0);
    const folders = this.#database.listFolders();
    emitProgress(20, `Loaded ${total} notes, ${folders.length} folders...`);
    await this.#writeFolders(folders, summaries);
    emitProgress(45, "Processing note content...");
    let done = 0;
    for (const note of this.#database.iterateNotes(this.#config.includeDeleted)) {
      cancellationToken.throwIfCancelled();
      await this.#writeNote(note);
      done += 1;
      if (done % NOTES_BETWEEN_PROGRESS === 0) {
        emitProgress(45 + (done / total) * 50, `Processed ${done} of ${total} notes`);
      }
    }
    await this.#writer.flush();
    this.#report();
  }

  async #writeFolders(
    folders: readonly FolderRow[],
    summaries: ReturnType<NotesDatabase["summarizeNotes"]>,
  ): Promise<void> {
    this.#folders = new Map(folders.map((folder) => [folder.Z_PK, folder]));
    const accountNames = new Map<number, string>();
    for (const { Z_PK, ZNAME, ZIDENTIFIER } of this.#database.listAccounts()) {
      accountNames.set(Z_PK, ZNAME || "Unknown Account");
      this.#accountFolders.set(Z_PK, ZIDENTIFIER ?? "");
    }
    const blocks = buildFolderBlocks(folders, accountNames, summaries);
    this.counts.foldersProcessed = blocks.length;
    await this.#writer.write(blocks);
  }

  async #writeNote(note: NoteRow): Promise<void> {
    const { uid } = this.#uids.next(noteUidOf(note));
    const body = this.reader.readBody(note);
    if (!body) {
      // The cloud still has its text. An earlier import may have it as well.
      this.#ghostsFiltered += 1;
      this.#context.reportUnread({ uid });
      return;
    }
    if (body.isLocked && !this.#config.includeLocked) {
      // The vault may have its text from before it was locked.
      this.#context.reportUnread({ uid, isUnchanged: true });
      return;
    }
    let blocks: readonly PluginBlockOutput[];
    try {
      blocks = await this.#buildNote(uid, note, body);
    } catch (error) {
      // They concern all notes.
      if (error instanceof SqliteFetchError) throw error;
      reportFailedEntry(APPLE_NOTES, { uid, name: note.ZTITLE1, error }, this.#context);
      this.counts.errorsEncountered += 1;
      return;
    }
    this.counts.notesProcessed += 1;
    await this.#writer.write(blocks);
  }

  async #buildNote(
    uid: string,
    note: NoteRow,
    { decoded, isLocked }: NoteBody,
  ): Promise<PluginBlockOutput[]> {
    const { includeAttachments, includeDeleted } = this.#config;
    const attachments = includeAttachments ? this.#database.listAttachments(note.Z_PK, includeDeleted) : [];
    const written = this.reader.readParagraphs(uid, note, decoded);
    const paragraphs = placeAttachments(written, attachments);
    const hasFormatting = paragraphs.some(
      (paragraph) => hasFormattedRun(paragraph) || paragraph.paragraphStyle > 0,
    );
    const media = this.#findMedia(attachments);
    const facts = extractNoteEntity(note, hasFormatting, attachments, media, isLocked);
    const components = await this.#addFiles(uid, note, attachments, media, facts.component_entities, decoded);
    const tables = this.reader.readTables(paragraphs, attachments);
    const textsInTables = [...tables.values()].flatMap(({ cells }) => cells.flat(2));
    const noteBlock = buildNoteBlock(note, {
      uid,
      container: parentSourceUid(note.ZFOLDER, this.#folders),
      paragraphs: [...paragraphs, ...textsInTables],
      facts,
      components,
      isLocked,
      // Of a text that can't be read now, the vault may still have the paragraphs.
      shownIdentifiers: decoded.success
        ? identifiersIn([...written, ...paragraphs])
        : new Set(attachments.map(({ ZIDENTIFIER }) => ZIDENTIFIER ?? undefined)),
    });
    if (isLocked && !decoded.success) {
      // The report of the import names them already.
      this.#context.reportUnread({ uid, isUnchanged: true });
      this.#lockedNotes.add(noteBlock.content);
    } else if (!decoded.success) {
      const failed = { uid, name: noteBlock.content, isPart: true, error: decoded.error };
      reportFailedEntry(APPLE_NOTES, failed, this.#context);
    }
    const content = new ContentBlocks({ note, noteBlock, paragraphs, attachments, components, tables });
    const isPreview = !decoded.success && !isLocked && !this.reader.isKnown(uid);
    this.counts.contentBlocksCreated += content.counts.contentBlocksCreated;
    this.counts.tablesProcessed += content.counts.tablesProcessed;
    this.counts.attachmentsProcessed += attachments.length;
    const blocks = [noteBlock, ...content.blocks];
    return isPreview ? [...blocks.slice(0, -1), withoutRest(blocks.at(-1)!)] : blocks;
  }

  #findMedia(attachments: readonly AttachmentRow[]): Map<string, MediaRow> {
    const found = new Map<string, MediaRow>();
    if (!this.#config.copyAttachmentFiles) return found;
    for (const { ZMEDIA, ZIDENTIFIER } of attachments) {
      const media = ZMEDIA === null ? undefined : this.#database.findMedia(ZMEDIA);
      if (media) found.set(ZIDENTIFIER ?? "", media);
    }
    return found;
  }

  async #addFiles(
    uid: string,
    note: NoteRow,
    attachments: readonly AttachmentRow[],
    media: ReadonlyMap<string, MediaRow>,
    components: readonly AttachmentComponent[] = [],
    { success }: NoteDecodeResult,
  ): Promise<readonly AttachmentComponent[]> {
    if (!this.#config.copyAttachmentFiles) return components;
    const folder = this.#folders.get(note.ZFOLDER ?? -1);
    const account = this.#accountFolders.get(note.ZACCOUNT ?? folder?.ZACCOUNT ?? -1) ?? "";
    const completed: AttachmentComponent[] = [];
    for (const [index, attachment] of attachments.entries()) {
      const component = components[index]!;
      const itsMedia = media.get(attachment.ZIDENTIFIER ?? "");
      let file: StoredAttachment | undefined;
      // The files of a locked note are locked as well.
      if (!success) file = this.files.recall(attachment, uid);
      else if (hasFile(attachment)) file = await this.files.find(attachment, itsMedia, account, uid);
      completed.push(file ? withStoredFile(component, file) : component);
    }
    return completed;
  }

  #report(): void {
    const { logger, pushWarning } = this.#context;
    logger.info("Apple Notes extraction complete", {
      notes: this.counts.notesProcessed + this.#ghostsFiltered,
      folders: this.#folders.size,
      attachments: this.counts.attachmentsProcessed,
    });
    logger.info("Apple Notes loading complete", {
      combinedNotes: this.counts.notesProcessed,
      ghostsFiltered: this.#ghostsFiltered,
      ...this.reader.decodeStats,
    });
    const locked = this.#lockedNotes.describe();
    if (locked) pushWarning(locked);
    if (this.#ghostsFiltered > 0) pushWarning(tellOfNotesInICloud(this.#ghostsFiltered));
    this.files.report();
  }
}

function tellOfNotesInICloud(count: number): PluginWarning {
  const [notes, them] = count === 1 ? ["1 note is", "it"] : [`${count} notes are`, "them"];
  return {
    code: "NOTES_IN_ICLOUD",
    message: `${notes} still in iCloud. Open ${them} in Notes, then update this source.`,
    leftOut: { entries: count },
  };
}

/** What tells readers that the note goes on stands below the last that is known of it. */
const withoutRest = (block: PluginBlockOutput): PluginBlockOutput => ({
  ...block,
  metadata: { ...block.metadata, unreadParts: { hasUnknownRest: true } },
});

/** Tables, galleries and the cards of web pages stand in the database itself. */
const TYPES_WITHOUT_FILE: ReadonlySet<string | null> = new Set([
  TABLE_TYPE,
  "com.apple.notes.gallery",
  "public.url",
]);

const hasFile = ({ ZTYPEUTI }: AttachmentRow): boolean => !TYPES_WITHOUT_FILE.has(ZTYPEUTI);

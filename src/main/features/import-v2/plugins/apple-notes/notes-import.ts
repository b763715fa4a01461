import Database from "better-sqlite3";
import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { BlockWriter } from "../../shared/block-writer.ts";
import { NumberedUids } from "../../shared/numbered-uids.ts";
import type { AppleNotesPluginConfig } from "./apple-notes-plugin-config.ts";
import { AttachmentFiles } from "./attachments/attachment-files.ts";
import { ContentBlocks, TABLE_TYPE } from "./blocks/content-blocks.ts";
import { buildFolderBlocks, parentSourceUid } from "./blocks/folder-blocks.ts";
import { buildNoteBlock, noteUidOf } from "./blocks/note-block.ts";
import { decodeAppleNotesDataComplete, type NoteDecodeResult } from "./body/decode-note.ts";
import { joinEqualRuns } from "./body/join-equal-runs.ts";
import type { NoteParagraph } from "./body/note-paragraph.ts";
import { numberListItems } from "./body/number-list-items.ts";
import { placeAttachments } from "./body/place-attachments.ts";
import { resolveInlineAttachments } from "./body/resolve-inline-attachments.ts";
import { splitIntoParagraphs } from "./body/split-into-paragraphs.ts";
import { type AttachmentComponent, withStoredFile } from "./entities/attachment-entities.ts";
import { extractNoteEntity, hasFormattedRun } from "./entities/note-entities.ts";
import type { NotesDatabase } from "./source/notes-database.ts";
import type {
  AttachmentRow,
  FolderRow,
  InlineAttachmentRow,
  MediaRow,
  NoteRow,
} from "./source/notes-rows.ts";
import type { NotesSource } from "./source/open-source.ts";

const NOTES_BETWEEN_PROGRESS = 50;
const MOST_NAMED = 5;

interface NoteBody {
  readonly decoded: NoteDecodeResult;
  readonly isLocked: boolean;
}

/** Makes blocks of all folders and notes. Only one note is in memory at a time. */
export class NotesImport {
  readonly counts = {
    ...{ notesProcessed: 0, foldersProcessed: 0, contentBlocksCreated: 0 },
    ...{ attachmentsProcessed: 0, tablesProcessed: 0, errorsEncountered: 0 },
  };
  readonly decodeStats = { successfulDecodes: 0, failedDecodes: 0, fallbackToSnippet: 0 };
  readonly files: AttachmentFiles;
  readonly #config: AppleNotesPluginConfig;
  readonly #database: NotesDatabase;
  readonly #writer: BlockWriter;
  readonly #context: PluginContext;
  readonly #uids = new NumberedUids();
  readonly #accountFolders = new Map<number, string>();
  #folders: ReadonlyMap<number, FolderRow> = new Map();
  #ghostsFiltered = 0;
  readonly #lockedTitles: string[] = [];
  #lockedCount = 0;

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
    let done = 0;
    for (const note of this.#database.iterateNotes(this.#config.includeDeleted)) {
      cancellationToken.throwIfCancelled();
      if (done % NOTES_BETWEEN_PROGRESS === 0) {
        emitProgress(20 + (done / total) * 75, `Processing note ${done + 1} of ${total}`);
      }
      done += 1;
      await this.#writeNote(note);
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
    const body = this.#readBody(note);
    if (!body) {
      // The cloud still has its text. An earlier import may have it as well.
      this.#ghostsFiltered += 1;
      this.#context.reportUnread({ uid });
      return;
    }
    if (body.isLocked && !this.#config.includeLocked) return;
    let blocks: readonly PluginBlockOutput[];
    try {
      blocks = await this.#buildNote(uid, note, body);
    } catch (error) {
      // They concern all notes.
      if (error instanceof Database.SqliteError) throw error;
      this.counts.errorsEncountered += 1;
      this.#context.logger.error(`Error processing note ${uid}`, { error: messageOf(error) });
      this.#context.reportUnread({ uid });
      return;
    }
    this.counts.notesProcessed += 1;
    await this.#writer.write(blocks);
  }

  /** Nothing when the database doesn't have it. */
  #readBody(note: NoteRow): NoteBody | undefined {
    if (note.ZNOTEDATA === null || note.ZNEEDSINITIALFETCHFROMCLOUD === 1) return undefined;
    const row = this.#database.findBody(note.Z_PK);
    if (!row?.ZDATA?.length) return undefined;
    const isEncrypted = Boolean(row.ZCRYPTOINITIALIZATIONVECTOR ?? row.ZCRYPTOTAG);
    const decoded = decodeAppleNotesDataComplete(row.ZDATA, isEncrypted);
    if (decoded.success) this.decodeStats.successfulDecodes += 1;
    else {
      this.decodeStats.failedDecodes += 1;
      if (note.ZSNIPPET) this.decodeStats.fallbackToSnippet += 1;
    }
    return { decoded, isLocked: isEncrypted || note.ZISLOCKED === 1 };
  }

  async #buildNote(
    uid: string,
    note: NoteRow,
    { decoded, isLocked }: NoteBody,
  ): Promise<PluginBlockOutput[]> {
    const attachments = this.#config.includeAttachments ? this.#database.listAttachments(note.Z_PK) : [];
    const written = this.#readParagraphs(uid, note, decoded);
    const paragraphs = placeAttachments(written, attachments);
    const hasFormatting = paragraphs.some(
      (paragraph) => hasFormattedRun(paragraph) || paragraph.paragraphStyle > 0,
    );
    const media = this.#findMedia(attachments);
    const facts = extractNoteEntity(note, hasFormatting, attachments, media, isLocked);
    const components = await this.#addFiles(uid, note, attachments, media, facts.component_entities, decoded);
    const noteBlock = buildNoteBlock(note, {
      ...{
        uid,
        container: parentSourceUid(note.ZFOLDER, this.#folders),
        paragraphs,
        facts,
        components,
        isLocked,
      },
      shownIdentifiers: identifiersIn([...written, ...paragraphs]),
    });
    if (!decoded.success) this.#noteUnreadable(uid, noteBlock.content, isLocked);
    const content = new ContentBlocks({ note, noteBlock, paragraphs, attachments, components });
    this.counts.contentBlocksCreated += content.counts.contentBlocksCreated;
    this.counts.tablesProcessed += content.counts.tablesProcessed;
    this.counts.attachmentsProcessed += attachments.length;
    return [noteBlock, ...content.blocks];
  }

  /** Of a note that can't be read, only what Notes shows of it in lists; but never in place of what the vault has. */
  #readParagraphs(uid: string, note: NoteRow, decoded: NoteDecodeResult): readonly NoteParagraph[] {
    const { success, plainText, attributeRuns } = decoded;
    if (!success) {
      const isKnown = (this.#context.knownBlocks?.countChildren(uid) ?? 0) > 0;
      return isKnown ? [] : splitIntoParagraphs(note.ZSNIPPET ?? "", []);
    }
    const paragraphs = numberListItems(splitIntoParagraphs(plainText, attributeRuns).map(joinEqualRuns));
    const formatted = this.#config.preserveFormatting ? paragraphs : paragraphs.map(withoutFormatting);
    return resolveInlineAttachments(formatted, this.#findInlineAttachments(formatted));
  }

  #findInlineAttachments(paragraphs: readonly NoteParagraph[]): Map<string, InlineAttachmentRow> {
    const found = new Map<string, InlineAttachmentRow>();
    for (const identifier of identifiersIn(paragraphs)) {
      const row = identifier && this.#database.findInlineAttachment(identifier);
      if (row) found.set(identifier, row);
    }
    return found;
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
    // The files of a locked note are locked as well.
    if (!success || !this.#config.copyAttachmentFiles) return components;
    const folder = this.#folders.get(note.ZFOLDER ?? -1);
    const account = this.#accountFolders.get(note.ZACCOUNT ?? folder?.ZACCOUNT ?? -1) ?? "";
    const completed: AttachmentComponent[] = [];
    for (const [index, attachment] of attachments.entries()) {
      const component = components[index]!;
      const file = hasFile(attachment)
        ? await this.files.find(attachment, media.get(attachment.ZIDENTIFIER ?? ""), account, uid)
        : undefined;
      completed.push(file ? withStoredFile(component, file) : component);
    }
    return completed;
  }

  #noteUnreadable(uid: string, title: string, isLocked: boolean): void {
    // The report of the import names them already.
    this.#context.reportUnread({ uid, isUnchanged: isLocked });
    if (!isLocked) return;
    this.#lockedCount += 1;
    if (this.#lockedTitles.length < MOST_NAMED) this.#lockedTitles.push(`“${title}”`);
  }

  #report(): void {
    const { logger, pushWarning } = this.#context;
    logger.info("Apple Notes loading complete", {
      ...{ combinedNotes: this.counts.notesProcessed, ghostsFiltered: this.#ghostsFiltered },
      ...this.decodeStats,
    });
    if (this.#lockedCount > 0) {
      const more = this.#lockedCount - this.#lockedTitles.length;
      const names = this.#lockedTitles.join(", ") + (more > 0 ? ` and ${more} more` : "");
      const [are, them] = this.#lockedCount === 1 ? ["note is", "it"] : ["notes are", "them"];
      pushWarning({
        code: "LOCKED_NOTES",
        message: `${this.#lockedCount} ${are} locked: ${names}. To bring the text, remove the lock in Notes and import ${them} again.`,
        details: { count: this.#lockedCount },
      });
    }
    const { filesTooLarge } = this.files.counts;
    if (filesTooLarge > 0) {
      pushWarning({
        code: "LARGE_FILES_LEFT_OUT",
        message: `${filesTooLarge === 1 ? "1 attachment is" : `${filesTooLarge} attachments are`} larger than this import allows`,
        leftOutFiles: filesTooLarge,
      });
    }
  }
}

const identifiersIn = (paragraphs: readonly NoteParagraph[]): Set<string | undefined> =>
  new Set(
    paragraphs.flatMap(({ characterRuns }) =>
      characterRuns.map(({ attachmentIdentifier }) => attachmentIdentifier),
    ),
  );

/** Tables, galleries and the cards of web pages stand in the database itself. */
const TYPES_WITHOUT_FILE: ReadonlySet<string | null> = new Set([
  TABLE_TYPE,
  "com.apple.notes.gallery",
  "public.url",
]);

const hasFile = ({ ZTYPEUTI }: AttachmentRow): boolean => !TYPES_WITHOUT_FILE.has(ZTYPEUTI);

const withoutFormatting = (paragraph: NoteParagraph): NoteParagraph => ({
  ...paragraph,
  characterRuns: paragraph.characterRuns.map((run) => ({
    ...run,
    ...{ isBold: false, isItalic: false, isUnderlined: false, isStrikethrough: false },
    ...{ isSuperscript: false, isSubscript: false, color: undefined, emphasis: undefined },
  })),
});

/*
 * Walks the folders of an archive and stages each mail, appointment and contact as a record. An
 * entry is opened, classified by its message class, parsed, and joined with its extracted
 * attachments before it goes to the staged items. Entries that fail to open or parse become
 * warnings and counts, and the walk goes on; cancellation and errors from staging end it. The
 * counts grow during the walk, so they are final only when stageArchive has resolved.
 */
import { setImmediate } from "node:timers/promises";
import { ICS_CALENDAR } from "../../../../../../../../shared/datasources/sources/ics-calendar.ts";
import { OUTLOOK_PST } from "../../../../../../../../shared/datasources/sources/outlook-pst.ts";
import { VCF_CONTACTS } from "../../../../../../../../shared/datasources/sources/vcf-contacts.ts";
import type { PluginContext } from "../../../../framework/plugin-context.ts";
import { type EntryKind, reportFailedEntry } from "../../../../shared/report-failed-entry.ts";
import { ROOT_IDS } from "../blocks/root-blocks.ts";
import type { PstKind, PstRecord } from "../pst-records.ts";
import { classifyMessageClass, isOutlooksOwn } from "../reading/classify-message-class.ts";
import { parseChangedDate, parseItem } from "../reading/parse-item.ts";
import type { PstArchive, PstEntry, PstFolder, PstItem } from "../reading/pst-archive.ts";
import type { AttachmentStager, Warn } from "./attachment-stager.ts";
import { StagedItems } from "./staged-items.ts";

const ITEMS_BETWEEN_PAUSES = 100;

const ROOTS_OF: Readonly<Record<PstKind, string>> = {
  email: ROOT_IDS.emails,
  calendar: ROOT_IDS.calendar,
  contact: ROOT_IDS.contacts,
};

const KINDS: Readonly<Record<PstKind, EntryKind>> = {
  email: OUTLOOK_PST,
  calendar: ICS_CALENDAR,
  contact: VCF_CONTACTS,
};

/** Reads an archive from its top folder down, and puts all that is imported of it into the import's database. */
export class ArchiveStager {
  /**
   * skipped includes parseErrors: an unreadable item raises both. Items that a folder announced
   * but didn't yield count only as missing.
   */
  readonly counts = { email: 0, calendar: 0, contact: 0, skipped: 0, parseErrors: 0, missing: 0 };

  readonly #staged: StagedItems;
  readonly #attachments: AttachmentStager;
  readonly #context: PluginContext;
  readonly #warn: Warn;
  /**
   * Counts entries across all folders, also those that are not imported, since it sets the rhythm
   * of the pauses.
   */
  #itemsFound = 0;

  constructor(sourceFile: string, attachments: AttachmentStager, context: PluginContext, warn: Warn) {
    const { tempDb, knownBlocks } = context;
    this.#staged = new StagedItems(tempDb, knownBlocks && { knownBlocks, sourceFile });
    this.#attachments = attachments;
    this.#context = context;
    this.#warn = warn;
  }

  get copies(): StagedItems["copies"] {
    return this.#staged.copies;
  }

  async stageArchive({ root }: PstArchive): Promise<void> {
    // The report must follow the whole walk, because it gives one total for all folders.
    await this.#walkFolder(root);
    this.#reportOtherItems();
  }

  async #walkFolder(folder: PstFolder, parentPath = ""): Promise<void> {
    // A folder without a name adds nothing to the path, so "Inbox" below a nameless root is
    // "Inbox" and not "/Inbox".
    const path = [parentPath, folder.name.trim()].filter(Boolean).join("/");
    let found = 0;
    for (const entry of folder.items()) {
      // Counted before parsing, so that a skipped or unreadable entry isn't reported as missing as
      // well.
      found += 1;
      await this.#pause();
      const record = await this.#parseMessageItem(entry, path);
      if (!record) continue;
      this.#staged.add(record);
      this.counts[record.kind] += 1;
    }
    // Ten announced and eight found means two missing. Finding more than announced is no loss and
    // is not reported.
    if (found < folder.itemCount) this.#reportMissingItems(path, folder.itemCount - found);
    for (const subfolder of folder.folders()) {
      // A folder without items never reaches #pause, so a run of such folders would otherwise not
      // notice a cancellation.
      this.#context.cancellationToken.throwIfCancelled();
      await this.#walkFolder(subfolder, path);
    }
  }

  /** Archives are read without ever waiting: now and then a cancellation must have a chance to be heard. */
  async #pause(): Promise<void> {
    const { cancellationToken, emitProgress } = this.#context;
    this.#itemsFound += 1;
    if (this.#itemsFound % ITEMS_BETWEEN_PAUSES === 0) {
      emitProgress(20, `Read ${this.#itemsFound} items so far...`);
      // Gives the event loop a turn. The check for cancellation comes after it, so that a request
      // which arrives in this turn takes effect at once.
      await setImmediate();
    }
    cancellationToken.throwIfCancelled();
  }

  /**
   * open is taken off its entry and called alone, so it must not rely on "this". Undefined means
   * that the entry is not to be staged and has already been counted where it needs to be.
   */
  async #parseMessageItem({ nodeId, open }: PstEntry, folderPath: string): Promise<PstRecord | undefined> {
    // Declared outside the try so that the report knows how far reading came: without a kind, the
    // failure came before or during classification; without an item, opening failed.
    let kind: PstKind | undefined;
    let item: PstItem | undefined;
    let parsed: ReturnType<typeof parseItem>;
    try {
      item = open();
      const messageClass = item.text("messageClass");
      kind = classifyMessageClass(messageClass);
      if (!kind) {
        // Items that isOutlooksOwn recognizes are passed over without a count, so they don't
        // appear in the report of what was left out.
        if (!isOutlooksOwn(messageClass)) this.counts.skipped += 1;
        return undefined;
      }
      parsed = parseItem(kind, { item, nodeId, folderPath });
    } catch (error) {
      this.#reportUnreadItem(kind, item, error);
      return undefined;
    }
    if (parsed.isIncomplete) {
      const message = "The text of an item lies in a damaged part of the archive";
      this.#warn({ code: "PST_BODY_UNREADABLE", message, details: { folderPath, subject: parsed.subject } });
    }
    // Outside the try above: an error from here, such as a full disk, ends the import instead of
    // passing for one unreadable item.
    const { changedDates, isIncomplete, ...attached } = await this.#attachments.extractAttachments(
      item,
      parsed.sourceUid,
      { isAppointment: kind === "calendar" },
    );
    // Body and attachments can each be incomplete, and either is enough to mark the record.
    const whole = { ...parsed, ...attached, isIncomplete: parsed.isIncomplete || isIncomplete };
    return whole.kind === "calendar"
      ? { ...whole, changedDates: changedDates.map((date) => parseChangedDate(date, whole)) }
      : whole;
  }

  /** Tasks, notes and the like. */
  #reportOtherItems(): void {
    const { skipped, parseErrors } = this.counts;
    // Unreadable items have had their own warnings: five skipped with two parse errors leaves
    // three to report.
    const count = skipped - parseErrors;
    if (count === 0) return;
    const items = count === 1 ? "1 item was" : `${count} items were`;
    const message = `${items} left out: only mails, appointments and contacts are imported`;
    this.#warn({ code: "PST_ITEMS_LEFT_OUT", message, details: { count }, leftOut: { entries: count } });
  }

  #reportMissingItems(folderPath: string, count: number): void {
    this.counts.missing += count;
    const message = `Not all items that the folder should hold could be found: ${count} missing`;
    this.#warn({
      code: "PST_ITEMS_MISSING",
      message,
      details: { folderPath, count },
      leftOut: { entries: count },
    });
    // The kind of a missing item can't be known, so the roots of all three kinds are kept.
    this.#keepAll(Object.values(ROOTS_OF));
  }

  #reportUnreadItem(kind: PstKind | undefined, item: PstItem | undefined, error: unknown): void {
    this.counts.skipped += 1;
    this.counts.parseErrors += 1;
    const failed = { uid: kind && ROOTS_OF[kind], name: item && readName(item), error };
    // Without a kind the failure is reported as one of a mail, with no root given; the next line
    // then keeps every root.
    reportFailedEntry(KINDS[kind ?? "email"], failed, { ...this.#context, pushWarning: this.#warn });
    if (!kind) this.#keepAll(Object.values(ROOTS_OF));
  }

  /** Which block stands for an unread item is unknown, as names come from what items say. So none of its kind may go. */
  #keepAll(roots: readonly string[]): void {
    for (const uid of roots) this.#context.reportUnread({ uid });
  }
}

/** That may be damaged as well. */
function readName(item: PstItem): string | undefined {
  try {
    return item.text("subject") || item.text("displayName");
  } catch {
    return undefined;
  }
}

/*
 * Turns the attachment rows of the Messages database into metadata and into files to store.
 * `prescanAttachments` has to run first, as it fills the maps that `listMessageGuids` and
 * `listResources` read. For each row, `#examine` works out a name and type, asks the vault for an
 * earlier copy and lets `#findFile` look for the file itself. A file that is found is read by
 * `#readFile`, unless its size is still that of the earlier copy, and is then entered by
 * `#register`. The row id of the attachment ties `metadata`, `stored` and `resources` together.
 */
import { hash } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { ResourceReference } from "../../../framework/resource-reference.ts";
import { readSmallFile } from "../../../packages/read-small-file.ts";
import { canonicalNameOf, resolveResourceIdentity } from "../../../shared/resource-identity.ts";
import { type FileHash, streamingFileHash } from "../../../shared/streaming-file-hash.ts";
import { createResourceReference } from "../../../shared/vocabulary/create-resource-reference.ts";
import type { AttachmentRow } from "../messages-rows.ts";
import type { JoinedAttachment } from "../source/messages-database.ts";
import type {
  AttachmentAvailability,
  IMessageAttachmentMetadata,
  IMessageResourceEntry,
  StoredAttachment,
} from "./attachment-records.ts";
import { type AttachmentPlaces, resolveAttachmentPath } from "./locate-attachment.ts";
import { recallAttachment } from "./recall-attachment.ts";

/** Only in a pause can this thread learn that it is to stop. */
const FILES_BETWEEN_PAUSES = 50;

/** Of the whole import, in per cent. */
const SHARE_OF_PROGRESS = 5;

/**
 * Other values have no name here: 4 counts as not downloaded and 7 as available, since the state
 * is compared with FINISHED.
 */
const TransferState = { TRANSFERRING: 3, FINISHED: 5, FAILED: 6 } as const;

/**
 * Judges by the row alone, without a look at the disk, so "available" is a first answer that
 * `#examine` may still change. A state of 0 gives "not_downloaded", 5 and null give "available",
 * and a hidden attachment stays "hidden" whatever its state.
 */
export function classifyAttachmentAvailability({
  hide_attachment,
  transfer_state,
}: Pick<AttachmentRow, "hide_attachment" | "transfer_state">): AttachmentAvailability {
  if (hide_attachment === 1) return "hidden";
  // Has to come before the comparison below: 6 is greater than FINISHED and would pass for
  // available.
  if (transfer_state === TransferState.FAILED) return "transfer_failed";
  return transfer_state === null || transfer_state >= TransferState.FINISHED ? "available" : "not_downloaded";
}

/** Of a transfer that failed or still goes on, there is no file, or only a part of it. */
const isLookedFor = ({ filename, transfer_state }: AttachmentRow): boolean =>
  Boolean(filename?.trim()) &&
  transfer_state !== TransferState.FAILED &&
  transfer_state !== TransferState.TRANSFERRING;

/** Finds the files of all attachments, and learns what they are. */
export class AttachmentScan {
  /**
   * Has an entry for each row that was scanned, hidden ones too. If a row id comes twice, the last
   * one stays here, while `byMessage` gets both.
   */
  readonly metadata = new Map<number, IMessageAttachmentMetadata>();
  /**
   * Only files that this scan found, so each key here is also in `stored`, but not the other way
   * round.
   */
  readonly resources = new Map<number, IMessageResourceEntry>();
  /** Also those that only the vault still has. */
  readonly stored = new Map<number, StoredAttachment>();
  /** By the GUID of the message that they came with, in the order of the database. */
  readonly byMessage = new Map<string, IMessageAttachmentMetadata[]>();
  /** By SHA-256, the last message that came with such a file. */
  readonly #messageOfFile = new Map<string, string>();
  readonly #places: AttachmentPlaces;
  readonly #context: PluginContext;

  constructor(places: AttachmentPlaces, context: PluginContext) {
    this.#places = places;
    this.#context = context;
  }

  /**
   * Reads one file after another. A cancellation throws out of the loop and leaves the maps filled
   * only up to that row.
   */
  async prescanAttachments(attachments: readonly JoinedAttachment[]): Promise<void> {
    const { cancellationToken, emitProgress, logger } = this.#context;
    logger.info("[iMessage] Pre-scanning attachments for SHA-256 computation");
    for (const [index, row] of attachments.entries()) {
      if (index % FILES_BETWEEN_PAUSES === 0) {
        // At index 50 of 200 files this gives 50 / 200 * 5, or 1.25 per cent of the whole import.
        emitProgress(
          (index / attachments.length) * SHARE_OF_PROGRESS,
          `Read ${index}/${attachments.length} files`,
        );
        await setImmediate();
      }
      cancellationToken.throwIfCancelled();
      const found = await this.#examine(row);
      this.metadata.set(row.attachment_ROWID, found);
      // Without this, all attachments that have no message would gather under the empty GUID.
      if (!found.messageGuid) continue;
      const others = this.byMessage.get(found.messageGuid);
      if (others) others.push(found);
      else this.byMessage.set(found.messageGuid, [found]);
    }
    const availability = Map.groupBy(this.metadata.values(), (each) => each.availability);
    logger.info("[iMessage] Pre-scan complete", {
      attachments: attachments.length,
      hashed: this.resources.size,
      ...Object.fromEntries([...availability].map(([name, found]) => [name, found.length])),
    });
  }

  /** Of messages with a stored file. */
  listMessageGuids(): string[] {
    // The assertion holds because `prescanAttachments` sets the metadata of a row as soon as
    // `#examine`, which fills `stored`, has returned.
    const guids = [...this.stored.keys()].map((rowId) => this.metadata.get(rowId)!.messageGuid);
    return [...new Set(guids)].filter(Boolean);
  }

  /** The files to be stored, each with a message that shows it. */
  listResources(): ResourceReference[] {
    // When the same bytes came with message A and later with message B, there are two references,
    // and both name B. The GUID of the attachment serves only for a file that came with no message
    // at all.
    return [...this.resources.values()].map(({ sourcePath, attachmentGuid, messageGuid, ...facts }) =>
      createResourceReference(
        sourcePath,
        this.#messageOfFile.get(facts.sha256) ?? (messageGuid || attachmentGuid),
        facts,
      ),
    );
  }

  /**
   * Looks for the file first, then falls back on the vault's copy, and only then decides from the
   * row alone what has become of the attachment.
   */
  async #examine(row: JoinedAttachment): Promise<IMessageAttachmentMetadata> {
    const { filename, transfer_name, transfer_state } = row;
    const declared = resolveResourceIdentity({
      originalName: filename || transfer_name || "",
      declaredMimeType: row.mime_type ?? "",
      uti: row.uti ?? "",
    });
    const availability = classifyAttachmentAvailability(row);
    const known: IMessageAttachmentMetadata = {
      originalName: declared.canonicalName,
      mimeType: declared.mimeType,
      utiType: row.uti ?? "",
      sizeBytes: row.total_bytes ?? 0,
      attachmentRowId: row.attachment_ROWID,
      attachmentGuid: row.guid,
      messageGuid: row.message_guid ?? "",
      isSticker: row.is_sticker === 1,
      availability,
      transferState: transfer_state,
      ...(transfer_name && { transferName: transfer_name }),
    };
    // A hidden attachment ends here: it is neither looked for nor recalled, and so never stored.
    if (availability === "hidden") return known;
    const earlier = recallAttachment(known, this.#context);
    const found = await this.#findFile(row, known, earlier);
    if (found) return found;
    if (earlier) {
      // The system has moved the file to its cloud since, or fetches it back. The vault keeps it.
      this.stored.set(row.attachment_ROWID, earlier);
      // The later spread wins, so name, type, size and transfer state are those of the earlier
      // import. There is no `sourcePath`, and `resources` gets no entry, as there is no file to
      // store.
      return { ...known, ...earlier, availability: "available" };
    }
    // The row speaks of a finished transfer, yet neither a file nor an earlier copy could be had.
    // A row that was not looked for keeps its first answer.
    return isLookedFor(row) && availability === "available"
      ? { ...known, availability: "icloud_offloaded" }
      : known;
  }

  async #findFile(
    row: AttachmentRow,
    known: IMessageAttachmentMetadata,
    earlier: StoredAttachment | undefined,
  ): Promise<IMessageAttachmentMetadata | undefined> {
    if (!isLookedFor(row)) return undefined;
    const place = resolveAttachmentPath(row.filename, this.#places, this.#context);
    const { relativePath, physicalPath, sizeBytes } = place;
    // Messages never changes the file of an attachment, so those of the last import are not read again.
    const isKnown = earlier !== undefined && earlier.sizeBytes === sizeBytes;
    // A known file keeps its hash and type, but its name is made anew from the present row.
    const file = isKnown
      ? { ...earlier, originalName: canonicalNameOf(known.originalName, earlier.mimeType) }
      : physicalPath && (await this.#readFile(physicalPath, known));
    if (!physicalPath || !file) {
      this.#context.logger.debug("[iMessage] An attachment has no file", { relativePath });
      return undefined;
    }
    this.#register(known, physicalPath, file);
    return { ...known, ...file, sourcePath: physicalPath, availability: "available" };
  }

  /**
   * A file that cannot be read is logged and then treated as not found, so that it does not end
   * the scan of the others.
   */
  async #readFile(path: string, known: IMessageAttachmentMetadata): Promise<StoredAttachment | undefined> {
    const { fsApi, logger } = this.#context;
    try {
      const { sha256, headBuffer, sizeBytes } = await hashFile(path, fsApi);
      const { originalName, mimeType: declaredMimeType, utiType: uti } = known;
      // The first bytes of a file tell what it is, whatever it is called.
      const identity = resolveResourceIdentity({ originalName, declaredMimeType, uti, headBuffer });
      const { canonicalName, mimeType } = identity;
      // The size in the row goes first. What was measured serves only if the row has none, or 0.
      return { sha256, originalName: canonicalName, mimeType, sizeBytes: known.sizeBytes || sizeBytes };
    } catch (error) {
      logger.warn("[iMessage] Failed to pre-scan attachment", { path, error: messageOf(error) });
      return undefined;
    }
  }

  /**
   * The one place that fills `resources` and `#messageOfFile`. A later message with the same bytes
   * replaces the earlier one, which `listResources` relies on.
   */
  #register(
    { attachmentRowId, attachmentGuid, messageGuid, isSticker }: IMessageAttachmentMetadata,
    sourcePath: string,
    file: StoredAttachment,
  ): void {
    this.stored.set(attachmentRowId, file);
    const identity = { attachmentRowId, attachmentGuid, messageGuid, isSticker };
    this.resources.set(attachmentRowId, { ...identity, ...file, sourcePath });
    if (messageGuid) this.#messageOfFile.set(file.sha256, messageGuid);
  }
}

/**
 * A small file is held in memory whole, so its entire content also serves as the head. For others
 * the hash is computed from a stream.
 */
async function hashFile(path: string, fsApi: PluginContext["fsApi"]): Promise<FileHash> {
  const small = readSmallFile(path);
  if (!small) return streamingFileHash(path, fsApi);
  const { content } = small;
  return { sha256: hash("sha256", content), headBuffer: content, sizeBytes: content.length };
}

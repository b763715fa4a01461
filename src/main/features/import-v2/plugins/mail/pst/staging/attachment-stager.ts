/*
 * Reads the attachments of one item, writes each file into a folder under the hash of its content,
 * and returns descriptions of the files. For appointments, attached changed dates are set apart as
 * items, and their own files are fetched by one further call of extractAttachments. A lost
 * attachment gives a warning and the loop goes on, but a full disk ends the work. Whoever calls
 * also gets the digests and whether anything in the archive couldn't be read.
 */
import { createHash } from "node:crypto";
import type { LeftOut } from "../../../../../../../../shared/imports/left-out.ts";
import { getExtension } from "../../../../../../filesystem/paths/mime-types.ts";
import { hasErrorCode } from "../../../../../../libs/has-error-code.ts";
import { messageOf } from "../../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../../framework/plugin-context.ts";
import { DECEPTIVE_CHARACTERS } from "../../../../shared/resource-identity.ts";
import { detectMimeType } from "../../../../shared/vocabulary/extension-types.ts";
import type { PstAttachmentFile } from "../pst-records.ts";
import type { PstAttachment, PstItem } from "../reading/pst-archive.ts";

export type Warn = (warning: {
  readonly code: string;
  readonly message: string;
  readonly details: Readonly<Record<string, unknown>>;
  readonly leftOut?: LeftOut;
}) => void;

interface StagedAttachments {
  readonly attachments: readonly PstAttachmentFile[];
  /** Single dates of an appointment, which are attached to it like files. */
  readonly changedDates: readonly PstItem[];
  /** Of all that is attached, also of such dates. */
  readonly digests: readonly string[];
  /** Some are in the archive but can't be read. */
  readonly isIncomplete: boolean;
}

const LOSSES = {
  "stream missing": {
    code: "PST_ATTACHMENT_STREAM_MISSING",
    message: "Attachment stream missing, skipping attachment",
  },
  "extraction failed": {
    code: "PST_ATTACHMENT_EXTRACTION_FAILED",
    message: "Failed to extract attachment, skipping it",
  },
} as const;

/** Writes the attachments of items into a temporary folder, from where the import stores them. */
export class AttachmentStager {
  readonly #folder: string;
  readonly #context: PluginContext;
  readonly #warn: Warn;

  constructor(folder: string, context: PluginContext, warn: Warn) {
    this.#folder = folder;
    this.#context = context;
    this.#warn = warn;
  }

  /**
   * isAppointment is left false in the nested call, so the search for changed dates goes one level
   * deep. The parent uid stays that of the series and only serves the warnings.
   */
  async extractAttachments(
    item: PstItem,
    parentSourceUid: string,
    { isAppointment = false } = {},
  ): Promise<StagedAttachments> {
    const attachments: PstAttachmentFile[] = [];
    const changedDates: PstItem[] = [];
    const digests: string[] = [];
    let isIncomplete = false;
    for (let index = 0; index < item.attachmentCount; index++) {
      this.#context.cancellationToken.throwIfCancelled();
      // Also handed to read, which may tell the loss of a file inside an attached mail. The mail
      // itself is then still staged, but the result counts as incomplete.
      const tellLoss = (error: unknown) => {
        isIncomplete = true;
        this.#warnOf("extraction failed", { parentSourceUid, index, error: messageOf(error) });
      };
      try {
        const attachment = item.attachment(index);
        const { changedDate } = attachment;
        if (changedDate && isAppointment) {
          changedDates.push(changedDate);
          // Hashes the changed date as a whole, so that the digests differ when it does. The
          // digests of its own files are not added to the list.
          digests.push(...digestMessage(attachment));
          // It has the files of the series, and may have more.
          const own = await this.extractAttachments(changedDate, parentSourceUid);
          // Leaves out files already collected with the same content and the same name. The same
          // content under another name stays.
          attachments.push(
            ...own.attachments.filter((file) => !attachments.some((each) => isSame(each, file))),
          );
          isIncomplete ||= own.isIncomplete;
          continue;
        }
        const originalName = sanitizeFileName(attachment.name || `attachment-${index + 1}.bin`);
        const bytes = attachment.read(tellLoss);
        // Here there is nothing to read, which is a warning but not damage: isIncomplete stays as
        // it was.
        if (!bytes) {
          this.#warnOf("stream missing", { parentSourceUid, index, originalName });
          continue;
        }
        // Listed only after the write has succeeded, so no description points to a file that
        // failed to be written.
        const file = await this.#stage(attachment, originalName, bytes);
        attachments.push(file);
        digests.push(file.sha256);
      } catch (error) {
        // A full disk or used-up quota would hit the following files too, so it must not pass for
        // the loss of one attachment.
        if (hasErrorCode(error, "ENOSPC", "EDQUOT")) throw error;
        tellLoss(error);
      }
    }
    return { attachments, changedDates, digests, isIncomplete };
  }

  #warnOf(reason: keyof typeof LOSSES, details: Readonly<Record<string, unknown>>): void {
    // Each call stands for one lost file, whatever the reason.
    this.#warn({ ...LOSSES[reason], details, leftOut: { files: 1 } });
  }

  async #stage(
    { mimeType, creationTime, modificationTime }: PstAttachment,
    originalName: string,
    bytes: Uint8Array,
  ): Promise<PstAttachmentFile> {
    const { fsApi } = this.#context;
    const sha256 = digest(bytes);
    // Named by content and not by the attachment's name: equal files share one path, where a
    // second write puts the same bytes, and names that clash can't overwrite each other.
    const sourcePath = fsApi.join(this.#folder, sha256);
    await fsApi.writeFile(sourcePath, bytes);
    return {
      sourcePath,
      originalName,
      sizeBytes: bytes.length,
      sha256,
      mimeType: mimeType || detectMimeType(getExtension(originalName)),
      creationTime,
      modificationTime,
    };
  }
}

const digest = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");

/** Nothing where it is damaged, which is told of its files. */
function digestMessage({ read }: PstAttachment): string[] {
  try {
    // Losses are ignored at this point because extractAttachments reads the files of the same date
    // next and warns of them there.
    const bytes = read(() => {});
    return bytes ? [digest(bytes)] : [];
  } catch {
    return [];
  }
}

const isSame = (one: PstAttachmentFile, other: PstAttachmentFile): boolean =>
  one.sha256 === other.sha256 && one.originalName === other.originalName;

export function sanitizeFileName(name: string): string {
  // "a/b:c.txt" becomes "a_b_c.txt". Characters that are removed outright can leave a blank name,
  // which then becomes "attachment.bin".
  const shown = name.replace(/[<>:"/\\|?*\p{Cc}]/gu, "_").replace(DECEPTIVE_CHARACTERS, "");
  return shown.trim() || "attachment.bin";
}

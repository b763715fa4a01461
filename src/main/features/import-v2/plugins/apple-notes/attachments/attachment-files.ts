import { messageOf } from "../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { ResourceReference } from "../../../framework/resource-reference.ts";
import { canonicalNameOf, resolveResourceIdentity } from "../../../shared/resource-identity.ts";
import { streamingFileHash } from "../../../shared/streaming-file-hash.ts";
import { createResourceReference } from "../../../shared/vocabulary/create-resource-reference.ts";
import type { AttachmentProperties } from "../entities/attachment-entities.ts";
import type { AttachmentRow, MediaRow } from "../source/notes-rows.ts";
import type { AttachmentFolders } from "./local-attachment-folders.ts";
import {
  type AttachmentFileLocation,
  type LocateOptions,
  locateAttachmentFile,
} from "./locate-attachment-file.ts";

/** The file of an attachment, as the vault has it or gets it. */
export interface StoredAttachment {
  readonly originalName: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
  readonly sha256: string;
  readonly generation: string;
}

/** Finds the files of attachments, and learns what they are. */
export class AttachmentFiles {
  readonly counts = { filesCopied: 0, filesFailed: 0, fallbacksUsed: 0, filesTooLarge: 0 };
  readonly resources: ResourceReference[] = [];
  readonly #folders: AttachmentFolders;
  readonly #options: LocateOptions;
  readonly #context: PluginContext;

  constructor(folders: AttachmentFolders, options: LocateOptions, context: PluginContext) {
    this.#folders = folders;
    this.#options = options;
    this.#context = context;
  }

  async find(
    attachment: AttachmentRow,
    media: MediaRow | undefined,
    account: string,
    noteUid: string,
  ): Promise<StoredAttachment | undefined> {
    const location = locateAttachmentFile(attachment, media, this.#folders, account, this.#options);
    const earlier = this.recall(attachment, noteUid);
    const file = location.success ? await this.#examine(attachment, location, earlier) : undefined;
    if (file) {
      this.counts.filesCopied += 1;
      if (location.fallbackUsed) this.counts.fallbacksUsed += 1;
      this.resources.push(createResourceReference(location.sourcePath!, noteUid, file));
      return file;
    }
    // A copy of the database alone has no files, and the cloud may have taken some back. The vault keeps them.
    if (earlier) return earlier;
    this.counts.filesFailed += 1;
    if (location.isTooLarge) this.counts.filesTooLarge += 1;
    const { logger } = this.#context;
    logger.debug("[Apple Notes] An attachment has no file", {
      id: attachment.ZIDENTIFIER,
      error: location.error,
    });
    return undefined;
  }

  async #examine(
    { ZTYPEUTI }: AttachmentRow,
    { sourcePath = "", filename = "", fileSize, generation = "", fallbackUsed }: AttachmentFileLocation,
    earlier: StoredAttachment | undefined,
  ): Promise<StoredAttachment | undefined> {
    const isKnown =
      earlier && generation && earlier.generation === generation && earlier.sizeBytes === fileSize;
    if (isKnown) return { ...earlier, originalName: canonicalNameOf(filename, earlier.mimeType) };
    try {
      const { sha256, headBuffer, sizeBytes } = await streamingFileHash(sourcePath);
      const uti = fallbackUsed ? "" : (ZTYPEUTI ?? "");
      const identity = resolveResourceIdentity({ originalName: filename, uti, headBuffer });
      const { canonicalName: originalName, mimeType } = identity;
      return { originalName, mimeType, sizeBytes, sha256, generation };
    } catch (error) {
      this.#context.logger.warn("[Apple Notes] An attachment could not be read", {
        path: sourcePath,
        error: messageOf(error),
      });
      return undefined;
    }
  }

  /** Tells a person how many files the vault lacks, and why. */
  report(): void {
    const { filesFailed, filesTooLarge } = this.counts;
    this.#warnOf(filesTooLarge, "LARGE_FILES_LEFT_OUT", "larger than this import allows");
    this.#warnOf(filesFailed - filesTooLarge, "ATTACHMENTS_MISSING", "not stored beside the notes");
  }

  #warnOf(count: number, code: string, reason: string): void {
    if (count === 0) return;
    const attachments = count === 1 ? "1 attachment is" : `${count} attachments are`;
    this.#context.pushWarning({ code, message: `${attachments} ${reason}`, leftOut: { files: count } });
  }

  /** What the vault has of it from an earlier import. */
  recall({ ZIDENTIFIER }: AttachmentRow, noteUid: string): StoredAttachment | undefined {
    const components = this.#context.knownBlocks?.metadataOf(noteUid)?.component_entities ?? [];
    const { sha256, resource_uri, file_name, mime_type, size_bytes, file_generation } =
      components
        .map(({ entity_properties }) => entity_properties as AttachmentProperties | undefined)
        .find((properties) => properties?.attachment_identifier === ZIDENTIFIER) ?? {};
    if (!ZIDENTIFIER || !sha256 || !resource_uri || !file_name) return undefined;
    return {
      originalName: file_name,
      mimeType: mime_type ?? "",
      sizeBytes: size_bytes ?? 0,
      sha256,
      generation: file_generation ?? "",
    };
  }
}

import type { WorkerFsApi } from "../../../../../../filesystem/worker/worker-fs-api.ts";
import { hasErrorCode } from "../../../../../../libs/has-error-code.ts";
import { messageOf } from "../../../../../../libs/message-of.ts";
import type { MboxMessage } from "../reading/mbox-message.ts";
import { createAttachmentFilePath, streamToFile } from "./attachment-files.ts";
import { createAttachmentInfo } from "./attachment-info.ts";
import { dateMessage } from "./date-message.ts";
import { decodeAllHeaders, extractContentTypeInfo, readRecipients, splitWords } from "./decode-headers.ts";
import type { AttachmentInfo, EmailMessage } from "./email-message.ts";
import { extractDatastoreRelativePath } from "./extract-datastore-relative-path.ts";
import {
  completeConfig,
  type MboxProcessorConfig,
  type MboxProcessorOptions,
} from "./mbox-processor-config.ts";
import { type MimeFile, readMime } from "./read-mime.ts";
import { shouldExtractAttachment } from "./should-extract-attachment.ts";

export interface MimeParts {
  readonly textContent: string | null;
  readonly htmlContent: string | null;
  readonly attachments: readonly AttachmentInfo[];
}

/** Reads single messages, and writes their attachments to files. */
export class MboxMessageConverter {
  protected readonly config: MboxProcessorConfig;
  protected readonly fsApi: WorkerFsApi | undefined;
  failedAttachments = 0;

  constructor(options: MboxProcessorOptions = {}, fsApi?: WorkerFsApi) {
    this.config = completeConfig(options);
    this.fsApi = fsApi;
  }

  /** Fails when the message is too damaged to be read. */
  async convertMessage(message: MboxMessage): Promise<EmailMessage> {
    const { includeFields, includeRawContent } = this.config;
    const headers = decodeAllHeaders(message.headers);
    const first = (name: string) => headers.get(name)?.[0];
    const { textContent, htmlContent, attachments } = await this.extractMimeParts(message);
    const messageId = first("message-id") ?? "";
    return {
      id: messageId.replace(/[<>]/g, "").trim(),
      date: dateMessage(message),
      from: first("from") ?? "",
      ...readRecipients(message.headers),
      subject: first("subject") ?? "",
      contentType: extractContentTypeInfo(first("content-type") ?? "text/plain").mediaType,
      textContent: includeFields.textContent ? textContent : null,
      htmlContent: includeFields.htmlContent ? htmlContent : null,
      size: message.content.length,
      flags: includeFields.flags ? message.flags : [],
      labels: includeFields.labels ? message.labels : [],
      headers: includeFields.headers ? Object.fromEntries(headers) : {},
      hasAttachments: attachments.length > 0,
      attachments,
      returnPath: message.returnPath,
      messageId,
      inReplyTo: first("in-reply-to") ?? null,
      references: splitWords(first("references")),
      sourceByteRange: message.sourceByteRange,
      ...(includeRawContent && { rawContent: message.content.toString("base64") }),
    };
  }

  async extractMimeParts({ content }: MboxMessage): Promise<MimeParts> {
    const { text, html, files } = await readMime(content);
    const attachments: AttachmentInfo[] = [];
    for (const [position, file] of this.config.extractAttachments ? files.entries() : []) {
      attachments.push(await this.#extractAttachment(file, position));
    }
    return { textContent: text || null, htmlContent: html || null, attachments };
  }

  /** Gives the entry with the path of its file. */
  async saveAttachmentToFile(content: Buffer, attachment: AttachmentInfo): Promise<AttachmentInfo> {
    if (!this.fsApi) {
      throw new Error(
        "MboxProcessor.saveAttachmentToFile: fsAPI is required for vault-scoped attachment operations",
      );
    }
    const { attachmentsDir, datastoreBasePath } = this.config;
    const path = createAttachmentFilePath(attachmentsDir, attachment.contentHash, attachment.filename);
    await streamToFile(content, path, this.fsApi);
    const filePath = datastoreBasePath ? extractDatastoreRelativePath(path, datastoreBasePath) : path;
    return { ...attachment, filePath };
  }

  async #extractAttachment(file: MimeFile, position: number): Promise<AttachmentInfo> {
    const { content, contentId = null } = file;
    const entry = createAttachmentInfo(file.filename, file.mimeType, content, contentId, position);
    const { saveAttachmentFiles, attachmentFilter } = this.config;
    const { filename, contentType, size } = entry;
    if (!saveAttachmentFiles || !shouldExtractAttachment(filename, contentType, size, attachmentFilter)) {
      return entry;
    }
    try {
      return await this.saveAttachmentToFile(content, entry);
    } catch (error) {
      // Without space on the disk, every further one would fail as well.
      if (hasErrorCode(error, "ENOSPC", "EDQUOT")) throw error;
      this.failedAttachments += 1;
      console.error(`[ATTACHMENT ERROR] Failed to save attachment ${filename}: ${messageOf(error)}`);
      return entry;
    }
  }
}

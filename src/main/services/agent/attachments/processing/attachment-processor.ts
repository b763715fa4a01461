import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { detectMimeType } from "../../../../features/import-v2/shared/vocabulary/extension-types.ts";
import { sanitizeErrorText } from "../../../../libs/sanitize-error-text.ts";
import { type HasTool, readOnBy } from "../../../vault-query/reading/tell-part.ts";
import { readFileText } from "../extraction/read-file-text.ts";
import { AttachmentFormatterRegistry } from "../formatters/attachment-formatter-registry.ts";
import type {
  AttachmentSpec,
  AttachmentType,
  FileAttachmentConfig,
  ImageAttachmentConfig,
} from "./attachment-spec.ts";
import { BlockResolver, readsOnIn } from "./block-resolver.ts";
import {
  answerWarning,
  joinElements,
  joinGroups,
  type MultiModalImage,
  type ProcessedAttachments,
} from "./processed-attachments.ts";
import { summarizeContent, summarizeText } from "./summarize.ts";

export interface AttachmentContext {
  readonly threadId?: string;
  /** Blocks need it. */
  readonly vaultId?: string;
  /** How much the model takes of all that is attached. Blocks are cut to what they may have of it. */
  readonly maxAttachmentTokens?: number;
  /** Without it, the model can't read on in what is cut. */
  readonly hasTool?: HasTool;
  /** What was said in the conversation. Replies need it. */
  readonly messages?: readonly {
    readonly id: string;
    readonly content: string;
    readonly timestamp: string;
    readonly role: string;
  }[];
}

const SUMMARY_CHARACTERS = 500;
const DEFAULT_IMAGE_TYPE = "image/png";
const NO_TOOLS: HasTool = () => false;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.attachments");

/** Turns what goes with a message into text that a model can read, and pictures that it can see. */
export class AttachmentProcessor {
  readonly #blocks = new BlockResolver();

  /** Never fails: what can't be read becomes a warning. */
  async processAttachments(
    attachments: readonly AttachmentSpec[],
    context: AttachmentContext = {},
  ): Promise<ProcessedAttachments> {
    const groups: ProcessedAttachments[] = [];
    for (const [type, group] of Map.groupBy(attachments, (attachment) => attachment.type)) {
      groups.push(await this.#processOrWarn(type, group, context));
    }
    return joinGroups(groups);
  }

  async processTypeGroup(
    type: AttachmentType,
    attachments: readonly AttachmentSpec[],
    context: AttachmentContext,
  ): Promise<ProcessedAttachments> {
    switch (type) {
      case "block":
        return this.processBlockAttachments(
          attachments as AttachmentSpec<"block">[],
          context.vaultId,
          context,
        );
      case "reply":
        return this.processReplyAttachments(attachments as AttachmentSpec<"reply">[], context);
      case "file":
        return this.processFileAttachments(attachments as AttachmentSpec<"file">[], context);
      case "image":
        return this.processImageAttachments(attachments as AttachmentSpec<"image">[]);
      default:
        throw new Error(`Unknown attachment type: ${type}`);
    }
  }

  processBlockAttachments(
    attachments: readonly AttachmentSpec<"block">[],
    vaultId: string | undefined,
    { maxAttachmentTokens, hasTool = NO_TOOLS }: AttachmentContext = {},
  ): ProcessedAttachments {
    if (!vaultId) {
      logger.warn("[AttachmentProcessor] No vaultId provided for block attachments");
      return answerWarning("Block attachments require vault context");
    }
    const contents = this.#blocks.resolveBatch(attachments, vaultId, {
      hasTool,
      maxTokens: maxAttachmentTokens,
    });
    const formatter = AttachmentFormatterRegistry.getFormatter("block");
    const elements = attachments.map(({ config: { blockId, summarize, maxTokens }, display }) => {
      const items = contents.get(blockId) ?? [];
      const shown =
        summarize && maxTokens ? summarizeContent(items, maxTokens, readsOnIn(blockId, hasTool)) : items;
      return formatter.format(shown, { blockId, display });
    });
    return joinElements(elements);
  }

  processReplyAttachments(
    attachments: readonly AttachmentSpec<"reply">[],
    { messages = [] }: AttachmentContext,
  ): ProcessedAttachments {
    const formatter = AttachmentFormatterRegistry.getFormatter("reply");
    const elements = attachments.map(({ config: { messageId, includeTimestamp, includeRole } }) => {
      const message = messages.find(({ id }) => id === messageId);
      if (!message) return "";
      return formatter.format([{ type: "text", content: message.content }], {
        messageId,
        ...(includeTimestamp && { timestamp: message.timestamp }),
        ...(includeRole && { role: message.role }),
      });
    });
    return joinElements(elements);
  }

  async processFileAttachments(
    attachments: readonly AttachmentSpec<"file">[],
    { hasTool = NO_TOOLS }: AttachmentContext = {},
  ): Promise<ProcessedAttachments> {
    const elements: string[] = [];
    for (const { config } of attachments) {
      try {
        elements.push(await formatFile(config, hasTool));
      } catch (error) {
        logger.error(`[AttachmentProcessor] Failed to process file ${config.path}:`, { error });
      }
    }
    return joinElements(elements);
  }

  async processImageAttachments(
    attachments: readonly AttachmentSpec<"image">[],
  ): Promise<ProcessedAttachments> {
    const formatter = AttachmentFormatterRegistry.getFormatter("image");
    const elements: string[] = [];
    const images: MultiModalImage[] = [];
    for (const { config } of attachments) {
      const { altText, source, multiModal } = config;
      elements.push(formatter.format([], { altText, source: source.type, multiModal }));
      const image = multiModal && (await readImage(config));
      if (image) images.push(image);
    }
    return joinElements(elements, images);
  }

  async #processOrWarn(
    type: AttachmentType,
    group: readonly AttachmentSpec[],
    context: AttachmentContext,
  ): Promise<ProcessedAttachments> {
    try {
      return await this.processTypeGroup(type, group, context);
    } catch (error) {
      logger.error(`[AttachmentProcessor] Failed to process ${type} attachments:`, { error });
      // A model reads this, too, and isn't told where files lie on this computer.
      return answerWarning(`Failed to process ${type} attachment: ${sanitizeErrorText(String(error))}`);
    }
  }
}

async function formatFile(config: FileAttachmentConfig, hasTool: HasTool): Promise<string> {
  const { path, processingMode } = config;
  const fileName = config.fileName || path.slice(path.lastIndexOf("/") + 1) || "file";
  const mimeType = config.mimeType || detectMimeType(extname(fileName));
  const file = { ...config, fileName, mimeType };
  const content = await (processingMode === "metadata" ? describeFile(file) : readWithinLimit(file, hasTool));
  return AttachmentFormatterRegistry.getFormatter("file").format([{ type: "file", content }], {
    fileName,
    path,
    mimeType,
    processingMode,
  });
}

type NamedFile = FileAttachmentConfig & { readonly fileName: string };

async function describeFile({ path, fileName, mimeType }: NamedFile): Promise<string> {
  const { size, mtime, birthtime } = await stat(path);
  const times = { modified: mtime.toISOString(), created: birthtime.toISOString() };
  return JSON.stringify({ fileName, size, ...times, mimeType }, null, 2);
}

async function readWithinLimit(
  { path, fileName, mimeType, maxSize, processingMode }: NamedFile,
  hasTool: HasTool,
): Promise<string> {
  const { size } = await stat(path);
  if (maxSize && size > maxSize) {
    return `File exceeds ${maxSize} bytes (size: ${size}). Provide a smaller file or use metadata mode.`;
  }
  const { text } = await readFileText({ buffer: await readFile(path), mimeType, fileName });
  return processingMode === "summary"
    ? summarizeText(text, SUMMARY_CHARACTERS, readOnBy(hasTool, "fs.workspace.list", "without a workspaceId"))
    : text;
}

async function readImage({ source }: ImageAttachmentConfig): Promise<MultiModalImage | undefined> {
  if (source.type === "url") return undefined;
  const { mimeType = DEFAULT_IMAGE_TYPE } = source;
  const data = source.type === "path" ? await readFile(source.path, "base64") : source.data;
  return { type: "image", data, mimeType };
}

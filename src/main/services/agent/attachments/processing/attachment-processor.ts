/*
 * Sorts attachments by kind, has each kind turned into elements, and joins these into one text
 * under a shared token limit. An element holds a function that tells its content for a given room,
 * so cutting waits until joinGroups knows what all attachments need. Files and pictures are read
 * while the groups are built, blocks only when their element is told. The context travels along
 * unchanged, except that its tools are taken away when the room is small.
 */
import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { detectMimeType } from "../../../../features/import-v2/shared/vocabulary/extension-types.ts";
import { sanitizeErrorText } from "../../../../libs/sanitize-error-text.ts";
import {
  type HasTool,
  NOTHING_READS_ON,
  type ReadsOn,
  readOnBy,
} from "../../../vault-query/reading/tell-part.ts";
import { beginningsOf, type Telling, tellBeginning } from "../../../vault-query/reading/tell-within-room.ts";
import { readFileText } from "../extraction/read-file-text.ts";
import { AttachmentFormatterRegistry } from "../formatters/attachment-formatter-registry.ts";
import type {
  AttachmentContentItem,
  AttachmentSpec,
  AttachmentType,
  FileAttachmentConfig,
  ImageAttachmentConfig,
} from "./attachment-spec.ts";
import { BlockResolver, MOST_TOKENS, readsOnIn } from "./block-resolver.ts";
import {
  type AttachmentElement,
  type AttachmentGroup,
  joinGroups,
  type MultiModalImage,
  type ProcessedAttachments,
  tellElement,
} from "./processed-attachments.ts";
import { summarizeContent, summarizeText } from "./summarize.ts";

export interface AttachmentContext {
  readonly threadId?: string;
  /** Blocks need it. */
  readonly vaultId?: string;
  /** How much the model takes of all that is attached. */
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

/**
 * Summary mode keeps half of these from the beginning of a file and half from its end.
 */
const SUMMARY_CHARACTERS = 500;
/**
 * Used for a picture whose source names no type.
 */
const DEFAULT_IMAGE_TYPE = "image/png";
/**
 * Stands in wherever a caller says nothing about tools: then no text promises that the model can
 * read on.
 */
const NO_TOOLS: HasTool = () => false;
/** With less room, a model would get a few lines at a time of what it reads on. */
const LEAST_TOKENS_TO_READ_ON = 1000;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.attachments");

/** Turns what goes with a message into text that a model can read, and pictures that it can see. */
export class AttachmentProcessor {
  readonly #blocks = new BlockResolver();

  /** Never fails: what can't be read becomes a warning. */
  async processAttachments(
    attachments: readonly AttachmentSpec[],
    context: AttachmentContext = {},
  ): Promise<ProcessedAttachments> {
    // The default replaces only a missing limit. A limit of 0 stays 0.
    const { maxAttachmentTokens: mostTokens = MOST_TOKENS } = context;
    // With 999 tokens the model gets no directions for reading on, with 1000 it does. The caller's
    // context is copied, not changed.
    const reader = mostTokens < LEAST_TOKENS_TO_READ_ON ? { ...context, hasTool: NO_TOOLS } : context;
    const groups: AttachmentGroup[] = [];
    // Map.groupBy keeps the order in which the kinds first appear, and the groups are awaited one
    // by one, so the text follows that order.
    for (const [type, group] of Map.groupBy(attachments, (attachment) => attachment.type)) {
      groups.push(await this.#processOrWarn(type, group, reader));
    }
    return joinGroups(groups, mostTokens);
  }

  /**
   * The casts below rely on all attachments being of the given type, as they are when
   * processAttachments has grouped them. Anyone who calls this directly has to see to that, and to
   * errors, which are thrown here.
   */
  async processTypeGroup(
    type: AttachmentType,
    attachments: readonly AttachmentSpec[],
    context: AttachmentContext,
  ): Promise<AttachmentGroup> {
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
        // Reached only by a type that the compiler doesn't know of. Coming from
        // processAttachments, the error ends up as a warning.
        throw new Error(`Unknown attachment type: ${type}`);
    }
  }

  /**
   * Fetches nothing yet. Each element reads its block when it is told, because only then is it
   * known how many tokens are left for it.
   */
  processBlockAttachments(
    attachments: readonly AttachmentSpec<"block">[],
    vaultId: string | undefined,
    { hasTool = NO_TOOLS }: AttachmentContext = {},
  ): AttachmentGroup {
    if (!vaultId) {
      logger.warn("[AttachmentProcessor] No vaultId provided for block attachments");
      return { elements: [], warnings: ["Block attachments require vault context"] };
    }
    const formatter = AttachmentFormatterRegistry.getFormatter("block");
    const elements = attachments.map((attachment): AttachmentElement => {
      const { config, display } = attachment;
      const { blockId, summarize, maxTokens } = config;
      // May run twice for one telling: tellElement first offers the whole room, and reads again
      // with less when the tags and metadata make the result too long.
      const read = (mostTokens: number) => {
        const found = this.#blocks.resolveBatch([attachment], vaultId, { hasTool, mostTokens });
        // A block that isn't there, or that the AI may not see, has no entry in the map and counts
        // as having no content.
        const items = found.get(blockId) ?? [];
        // Summarizing takes both settings. With maxTokens missing or 0, the items stay as they
        // were read.
        return summarize && maxTokens
          ? summarizeContent(items, maxTokens, readsOnIn(blockId, hasTool))
          : items;
      };
      const tell = tellElement(read, (items) => formatter.format(items, { blockId, display }));
      return { attachment, tell };
    });
    return { elements };
  }

  processReplyAttachments(
    attachments: readonly AttachmentSpec<"reply">[],
    { messages = [] }: AttachmentContext,
  ): AttachmentGroup {
    const formatter = AttachmentFormatterRegistry.getFormatter("reply");
    const elements = attachments.flatMap((attachment) => {
      const { messageId, includeTimestamp, includeRole } = attachment.config;
      const message = messages.find(({ id }) => id === messageId);
      // The message may not be among those passed in. Then there is nothing to quote, and the
      // reply is left out without a warning.
      if (!message) return [];
      // Spreading false adds nothing, so a role or timestamp that wasn't asked for doesn't reach
      // the formatter at all.
      const text = formatter.format([{ type: "text", content: message.content }], {
        messageId,
        ...(includeTimestamp && { timestamp: message.timestamp }),
        ...(includeRole && { role: message.role }),
      });
      // Ignores the room it is offered: a quoted message is told whole.
      return { attachment, tell: () => ({ text }) };
    });
    return { elements };
  }

  async processFileAttachments(
    attachments: readonly AttachmentSpec<"file">[],
    { hasTool = NO_TOOLS }: AttachmentContext = {},
  ): Promise<AttachmentGroup> {
    const elements: AttachmentElement[] = [];
    for (const attachment of attachments) {
      const { config } = attachment;
      // Caught for each file, so that one unreadable file doesn't take the others with it. The
      // path goes to the log and not into a warning.
      try {
        elements.push({ attachment, tell: await readFileAttachment(config, hasTool) });
      } catch (error) {
        logger.error(`[AttachmentProcessor] Failed to process file ${config.path}:`, { error });
      }
    }
    return { elements };
  }

  /**
   * Every image gets a line of text, even one that the model also sees. An image that can't be
   * read throws out of here, and the caller then puts a warning in place of the group.
   */
  async processImageAttachments(attachments: readonly AttachmentSpec<"image">[]): Promise<AttachmentGroup> {
    const formatter = AttachmentFormatterRegistry.getFormatter("image");
    const elements: AttachmentElement[] = [];
    const images: MultiModalImage[] = [];
    for (const attachment of attachments) {
      const { altText, source, multiModal } = attachment.config;
      const text = formatter.format([], { altText, source: source.type, multiModal });
      elements.push({ attachment, tell: () => ({ text }) });
      // False without any reading when the model isn't to see the picture, and undefined for a
      // URL. Both are skipped below.
      const image = multiModal && (await readImage(attachment.config));
      if (image) images.push(image);
    }
    return { elements, images };
  }

  async #processOrWarn(
    type: AttachmentType,
    group: readonly AttachmentSpec[],
    context: AttachmentContext,
  ): Promise<AttachmentGroup> {
    try {
      // The await matters: without it, a rejected promise would leave this method before the catch
      // could turn it into a warning.
      return await this.processTypeGroup(type, group, context);
    } catch (error) {
      logger.error(`[AttachmentProcessor] Failed to process ${type} attachments:`, { error });
      // A model reads this, too, and isn't told where files lie on this computer.
      const warning = `Failed to process ${type} attachment: ${sanitizeErrorText(String(error))}`;
      return { elements: [], warnings: [warning] };
    }
  }
}

/**
 * Reads the file once, up front, and keeps the text. The returned function cuts that text to the
 * room, however often it is asked, so the file isn't read again and errors show up before anything
 * is told.
 */
async function readFileAttachment(config: FileAttachmentConfig, hasTool: HasTool): Promise<Telling> {
  const { path, processingMode } = config;
  // For "/notes/a.txt" this gives "a.txt". Without a slash, lastIndexOf gives -1 and the slice
  // starts at 0, which keeps the whole path. A path that ends in a slash leaves nothing, hence
  // "file".
  const fileName = config.fileName || path.slice(path.lastIndexOf("/") + 1) || "file";
  // Goes by the extension of the name that is shown, which may differ from that of the path.
  const mimeType = config.mimeType || detectMimeType(extname(fileName));
  // The derived name and type come last, so that they win over missing or empty ones in the
  // config.
  const file = { ...config, fileName, mimeType };
  const readsOnAt = (offset: number) => readOnInFile(config, hasTool, offset);
  // Whatever comes back, be it the text, a summary, a description or the note about the size, is
  // cut to the room in the same way below.
  const whole = await (processingMode === "metadata" ? describeFile(file) : readWithinLimit(file, readsOnAt));
  const read = (mostTokens: number): AttachmentContentItem[] => {
    const { text: content, readsOn } = tellBeginning(beginningsOf(whole, readsOnAt), mostTokens);
    return [{ type: "file", content, readsOn }];
  };
  const formatter = AttachmentFormatterRegistry.getFormatter("file");
  return tellElement(read, (items) => formatter.format(items, { fileName, path, mimeType, processingMode }));
}

function readOnInFile({ nameToRead }: FileAttachmentConfig, hasTool: HasTool, offset: number): ReadsOn {
  // The path isn't offered instead: without a name that the tool understands, the model gets no
  // directions.
  if (!nameToRead) return NOTHING_READS_ON;
  // A file named "a.txt" that is cut after 250 characters gives "a.txt, offset 250".
  return readOnBy(hasTool, "fs.workspace.read", `${nameToRead}, offset ${offset}`);
}

type NamedFile = FileAttachmentConfig & { readonly fileName: string };

/**
 * Asks only for the file's status and never opens its content, so size limits play no part.
 */
async function describeFile({ path, fileName, mimeType }: NamedFile): Promise<string> {
  const { size, mtime, birthtime } = await stat(path);
  const times = { modified: mtime.toISOString(), created: birthtime.toISOString() };
  return JSON.stringify({ fileName, size, ...times, mimeType }, null, 2);
}

async function readWithinLimit(
  { path, fileName, mimeType, maxSize, processingMode }: NamedFile,
  readsOnAt: (offset: number) => ReadsOn,
): Promise<string> {
  // The size is checked before the file is loaded, so a file over the limit never gets into
  // memory.
  const { size } = await stat(path);
  // The limit itself is still allowed: with 500, a file of 500 bytes is read and one of 501 isn't.
  // The note takes the place of the text, so the model can tell the user.
  if (maxSize && size > maxSize) {
    return `File exceeds ${maxSize} bytes (size: ${size}). Provide a smaller file or use metadata mode.`;
  }
  const { text } = await readFileText({ buffer: await readFile(path), mimeType, fileName });
  // The offset is 250, where the first half of the summary ends and the omitted middle begins.
  return processingMode === "summary"
    ? summarizeText(text, SUMMARY_CHARACTERS, readsOnAt(SUMMARY_CHARACTERS / 2))
    : text;
}

async function readImage({ source }: ImageAttachmentConfig): Promise<MultiModalImage | undefined> {
  // The model gets only the reference in the text. Nothing is downloaded.
  if (source.type === "url") return undefined;
  const { mimeType = DEFAULT_IMAGE_TYPE } = source;
  // Base64 data is passed on as it came; a file is read straight into that form.
  const data = source.type === "path" ? await readFile(source.path, "base64") : source.data;
  return { type: "image", data, mimeType };
}

import { parseRecord } from "../../../../../../shared/values.ts";
import type { AbstractBasePlugin, BlockOptions } from "../../framework/abstract-base-plugin.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { readLetter } from "../../shared/read-letter.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { ChatShapes, DocumentShapes } from "../../shared/vocabulary/shapes.ts";
import { sanitizePathSegment } from "../ai-conversations/blockify-turn-text.ts";
import {
  type ClaudeAttachment,
  type ClaudeMessage,
  type ContentEntry,
  type ResultItem,
  resultItemsOf,
} from "./export-records.ts";
import { exportTime, parseTime } from "./export-time.ts";
import { isPlainTextFile, isRawContentFile } from "./is-raw-content-file.ts";
import { entriesOf, extractFaithfulContent, textOf } from "./message-content.ts";
import type { PlacedMessage } from "./placed-message.ts";
import { MAX_PROJECT_DOC_CHILD_BLOCKS, MAX_PROJECT_DOC_CONTENT_CHARS } from "./project-blocks.ts";
import { readShownText } from "./read-shown-text.ts";
import type { ResourceFiles } from "./resource-files.ts";
import { extractClaudeTurnEntity } from "./turn-entity.ts";
import { AS_IT_STANDS, blockifyClaudeText, blockifyPart, summarize } from "./turn-text.ts";

type AddBlock = (block: PluginBlockOutput) => void;

interface Times {
  readonly ctime: Date;
  readonly mtime: Date;
}

/** A message while its blocks are made. */
interface Turn extends PlacedMessage, Times {
  readonly conversationUid: string;
  readonly index: number;
}

/** No real answer has as many parts; what comes after them is cut off. */
export const MAX_TURN_CHILD_BLOCKS = 10_000;
/** The text of a question that stays in one block. */
const MAX_WHOLE_LENGTH = 20_000;
const MAX_TITLE_LENGTH = 100;
const MAX_SUMMARY_LENGTH = 200;
const UNNAMED_FILE = "Untitled";

const WRITING_TOOLS: ReadonlySet<string> = new Set(["create_file", "str_replace"]);

/** Makes the blocks of messages: for an answer, and for a question with files, one with the parts below it. */
export class MessageBlocks {
  readonly #createBlock: AbstractBasePlugin["createBlock"];
  readonly #resources: ResourceFiles;
  readonly #context: PluginContext;

  constructor(
    createBlock: AbstractBasePlugin["createBlock"],
    resources: ResourceFiles,
    context: PluginContext,
  ) {
    this.#createBlock = createBlock;
    this.#resources = resources;
    this.#context = context;
  }

  async build(
    placed: PlacedMessage,
    conversationUid: string,
    index: number,
    addBlock: AddBlock,
  ): Promise<void> {
    const { message } = placed;
    const turn: Turn = { ...placed, ...timesOf(message), conversationUid, index };
    if (message.sender === "assistant") await this.emitAssistantTurnBlocks(turn, addBlock);
    else if (message.sender === "human" && (hasFiles(message) || isLong(message))) {
      await this.emitUserTurnBlocks(turn, addBlock);
    } else addBlock(this.buildMessageBlock(turn));
  }

  buildMessageBlock(turn: Turn): PluginBlockOutput {
    const { message, parent } = turn;
    // From its parts the text is read. Some exports tell it only as a whole.
    const original = { ...message, content: entriesOf(message), ...(parent !== undefined && { parent }) };
    const displayType = message.sender === "human" ? "user_text" : "assistant_text";
    return this.#createTurnBlock(turn, extractFaithfulContent(message), "message", displayType, original);
  }

  async emitAssistantTurnBlocks(turn: Turn, addBlock: AddBlock): Promise<void> {
    const { message, uid } = turn;
    const summary = extractTurnSummary(message);
    addBlock(
      this.#createTurnBlock(
        turn,
        summary,
        "assistant_turn",
        "assistant_text",
        createLightweightOriginal(turn),
      ),
    );
    let childCount = 0;
    for (const [contentIndex, entry] of entriesOf(message).entries()) {
      if (childCount >= MAX_TURN_CHILD_BLOCKS) {
        this.#warnOfLongTurn(uid, contentIndex, childCount);
        return;
      }
      if (textOf(entry).trim() === "") {
        const blocks = await this.#buildPart(entry, turn, contentIndex, childCount);
        for (const block of blocks) addBlock(block);
        childCount += Math.min(1, blocks.length);
        continue;
      }
      const room = MAX_TURN_CHILD_BLOCKS - childCount;
      const blocks = await this.blockifyTextContentEntry(entry, turn, contentIndex, childCount, "assistant");
      for (const block of blocks.slice(0, room)) addBlock(block);
      childCount += Math.min(room, blocks.length);
      if (blocks.length > room) {
        const details = { messageId: uid, contentIndex, maxChildBlocks: MAX_TURN_CHILD_BLOCKS };
        this.#context.logger.warn("Exceeded max turn child blocks during text emission, truncating", details);
        this.#warnOfLongTurn(uid, contentIndex, childCount);
        return;
      }
    }
  }

  async emitUserTurnBlocks(turn: Turn, addBlock: AddBlock): Promise<void> {
    const { message } = turn;
    const [first] = entriesOf(message);
    const line = first?.type === "text" ? firstLineOf(textOf(first), MAX_SUMMARY_LENGTH) : "";
    const original = createLightweightOriginal(turn);
    addBlock(this.#createTurnBlock(turn, line || "<human_message>", "user_turn", "user_text", original));
    let position = 0;
    for (const [contentIndex, entry] of entriesOf(message).entries()) {
      const blocks = await this.blockifyTextContentEntry(entry, turn, contentIndex, position, "user");
      for (const block of blocks) addBlock(block);
      position += blocks.length;
    }
    for (const [attachmentIndex, attachment] of (message.attachments ?? []).entries()) {
      const blocks = await this.buildAttachmentBoundaryBlocks(attachment, turn, attachmentIndex, position);
      for (const block of blocks) addBlock(block);
      position += 1;
    }
  }

  async blockifyTextContentEntry(
    entry: ContentEntry,
    turn: Turn,
    entryIndex: number,
    firstSequence: number,
    role: "user" | "assistant",
  ): Promise<PluginBlockOutput[]> {
    const { uid, ctime, mtime } = turn;
    return blockifyClaudeText({
      text: textOf(entry),
      role,
      container: uid,
      firstSequence,
      ctime,
      mtime,
      noteId: `${uid}_text_${entryIndex}`,
      noteTitle: uid,
      notePath: `${pathOf(turn)}/text_${entryIndex}`,
    });
  }

  /** What an answer holds besides its text. */
  async #buildPart(
    entry: ContentEntry,
    turn: Turn,
    entryIndex: number,
    position: number,
  ): Promise<PluginBlockOutput[]> {
    switch (entry.type) {
      case "text":
      case "voice_note":
        return [];
      case "thinking":
        return this.buildThinkingBoundaryBlocks(entry, turn, entryIndex, position);
      case "tool_use":
        return this.buildToolUseBoundaryBlocks(entry, turn, entryIndex, position);
      case "tool_result":
        return this.buildToolResultBoundaryBlocks(entry, turn, entryIndex, position);
      case "token_budget":
        return [this.buildTokenBudgetBoundaryBlock(entry, turn, entryIndex, position)];
      default:
        this.#context.logger.debug("[Claude] Unknown content type in assistant message", {
          messageId: turn.uid,
          contentIndex: entryIndex,
          type: entry.type,
        });
        return [];
    }
  }

  async buildThinkingBoundaryBlocks(
    entry: ContentEntry,
    turn: Turn,
    entryIndex: number,
    position: number,
  ): Promise<PluginBlockOutput[]> {
    const text = entry.thinking ?? "";
    const title = `thinking_${entryIndex}`;
    const boundary = this.#createPart(entry, turn, entryIndex, position, {
      content: firstLineOf(text, MAX_TITLE_LENGTH) || "Thinking",
      variant: "thinking",
      properties: { thinking_length: text.length, cut_off: entry.cut_off ?? false },
      shape: ChatShapes.turn.message.assistant(["thinking"]),
      facts: { blockType: "assistant_thinking", thinkingLength: text.length },
    });
    const { source_uid, ctime, mtime } = boundary;
    const children = await blockifyPart(
      {
        text,
        role: "assistant",
        container: source_uid,
        firstSequence: 0,
        ctime,
        mtime,
        noteId: source_uid,
        noteTitle: title,
        notePath: `${pathOf(turn)}/${title}`,
      },
      "assistant_thinking",
    );
    return [boundary, ...children];
  }

  buildToolUseBoundaryBlocks(
    entry: ContentEntry,
    turn: Turn,
    entryIndex: number,
    position: number,
  ): PluginBlockOutput[] {
    const { id, input } = entry;
    const tool = entry.name || "unknown_tool";
    const shown = readShownText(entry);
    if (shown) return [this.#createShownText(shown, turn, entryIndex, position)];
    const text = typeof input === "string" ? input : JSON.stringify(input ?? undefined, null, 2);
    const letter = WRITING_TOOLS.has(tool) ? readLetter(parseRecord(text) ?? {}) : undefined;
    const boundary = this.#createPart(entry, turn, entryIndex, position, {
      content: tool,
      variant: "tool-use",
      properties: { tool_name: tool, tool_id: id ?? undefined },
      shape: ChatShapes.turn.message.tool([tool]),
      facts: {
        blockType: "assistant_tool_use",
        toolName: tool,
        toolId: id ?? undefined,
        fileName: letter?.fileName,
      },
    });
    return [boundary, ...this.#createRawChildren(boundary, [text ?? ""], "assistant_tool_use")];
  }

  /** It is no different from what else the answer says. */
  #createShownText(text: string, { uid, ctime, mtime }: Turn, entryIndex: number, position: number) {
    return this.#createBlock(`${uid}_content_${entryIndex}`, text, {
      ctime,
      mtime,
      container: uid,
      sequence: position,
      metadata: {
        shape: ChatShapes.turn.message.assistant(["text"]),
        processed_data: { blockType: "assistant_text", datasource: "claude", ...AS_IT_STANDS },
      },
    });
  }

  buildToolResultBoundaryBlocks(
    entry: ContentEntry,
    turn: Turn,
    entryIndex: number,
    position: number,
  ): PluginBlockOutput[] {
    const tool = entry.name || "result";
    const isError = entry.is_error ?? false;
    const boundary = this.#createPart(entry, turn, entryIndex, position, {
      content: isError ? `${tool} (error)` : tool,
      variant: "tool-result",
      properties: { tool_name: tool, tool_use_id: entry.tool_use_id ?? undefined, is_error: isError },
      shape: ChatShapes.turn.message.tool([tool]),
      facts: { blockType: "assistant_tool_result", toolName: tool, isError },
    });
    const texts = resultItemsOf(entry).map(textOfResult);
    return [boundary, ...this.#createRawChildren(boundary, texts, "assistant_tool_result")];
  }

  buildTokenBudgetBoundaryBlock(
    entry: ContentEntry,
    turn: Turn,
    entryIndex: number,
    position: number,
  ): PluginBlockOutput {
    return this.#createPart(entry, turn, entryIndex, position, {
      content: "Token Budget",
      variant: "token-budget",
      shape: ChatShapes.turn.message.assistant(["token-budget"]),
      facts: { blockType: "assistant_token_budget" },
    });
  }

  async buildAttachmentBoundaryBlocks(
    attachment: ClaudeAttachment,
    turn: Turn,
    attachmentIndex: number,
    position: number,
  ): Promise<PluginBlockOutput[]> {
    const { file_name, file_type, file_size, extracted_content } = attachment;
    const { uid, ctime, mtime } = turn;
    const name = file_name || UNNAMED_FILE;
    const boundary = this.#createBlock(`${uid}_attachment_${attachmentIndex}`, name, {
      ctime,
      mtime,
      container: uid,
      sequence: position,
      is_boundary: true,
      metadata: {
        entity: {
          type: EntityType.Document,
          subtype: "attachment",
          properties: { file_name, file_type, file_size },
        },
        shape: DocumentShapes.container.file(),
        processed_data: {
          blockType: "user_attachment",
          datasource: "claude",
          fileName: file_name ?? undefined,
          fileType: file_type,
          fileSize: file_size,
        },
      },
    });
    const text = extracted_content ?? "";
    const children =
      text.trim() === "" ? [] : await this.#buildAttachedText(text, name, boundary, attachmentIndex, uid);
    return [boundary, ...children];
  }

  async #buildAttachedText(
    text: string,
    fileName: string,
    { source_uid: container, ctime, mtime }: PluginBlockOutput,
    attachmentIndex: number,
    messageId: string,
  ): Promise<PluginBlockOutput[]> {
    const { logger } = this.#context;
    const facts = { messageId, attachmentIndex, fileName };
    const raw = () => [
      this.#createBlock(`${container}_content`, text, {
        ctime,
        mtime,
        container,
        metadata: { processed_data: rawFacts("user_attachment") },
      }),
    ];
    if (isRawContentFile(fileName)) return raw();
    if (text.length > MAX_PROJECT_DOC_CONTENT_CHARS) {
      const sizes = { contentChars: text.length, maxChars: MAX_PROJECT_DOC_CONTENT_CHARS };
      logger.warn("Attachment content too large for blockification, using raw block", { ...facts, ...sizes });
      return raw();
    }
    // A long text that somebody pastes becomes a file without a name.
    const isPlain = fileName === UNNAMED_FILE || isPlainTextFile(fileName);
    const notePath = `claude-conversations/${sanitizePathSegment(messageId)}/${sanitizePathSegment(fileName)}`;
    const blocks = await blockifyPart(
      {
        text,
        role: isPlain ? "user" : "assistant",
        container,
        firstSequence: 0,
        ctime,
        mtime,
        noteId: container,
        noteTitle: fileName,
        notePath,
      },
      "user_attachment",
    );
    if (blocks.length <= MAX_PROJECT_DOC_CHILD_BLOCKS) return blocks;
    const sizes = { childBlocks: blocks.length, maxChildBlocks: MAX_PROJECT_DOC_CHILD_BLOCKS };
    logger.warn("Attachment blockification produced too many blocks, using raw block", {
      ...facts,
      ...sizes,
    });
    return raw();
  }

  #createTurnBlock(
    { message, uid, conversationUid, index, ctime, mtime }: Turn,
    content: string,
    blockType: string,
    displayBlockType: string,
    original: Readonly<Record<string, unknown>>,
  ): PluginBlockOutput {
    const { component_entities, ...description } = extractClaudeTurnEntity(message, conversationUid, index);
    const components = this.#resources.enrichComponentEntitiesWithResourceUris(component_entities, uid) ?? [];
    const resourceRefs = this.#resources.displayReferencesOf(components);
    return this.#createBlock(uid, content, {
      ctime,
      mtime,
      container: conversationUid,
      sequence: index,
      metadata: {
        ...description,
        ...(components.length > 0 && { component_entities: components }),
        original,
        processed_data: {
          blockType,
          datasource: "claude",
          sender: message.sender,
          hasAttachments: hasFiles(message),
          contentBlockCount: message.content?.length ?? 0,
        },
        display_metadata: {
          should_display: true,
          block_type: displayBlockType,
          ...(resourceRefs.length > 0 && { resourceRefs }),
        },
      },
    });
  }

  #createPart(
    { start_timestamp, stop_timestamp }: ContentEntry,
    { uid, ctime, mtime }: Turn,
    entryIndex: number,
    position: number,
    part: {
      readonly content: string;
      readonly variant: string;
      readonly properties?: Readonly<Record<string, unknown>>;
      readonly shape: string[];
      readonly facts: Readonly<Record<string, unknown>>;
    },
  ): PluginBlockOutput {
    const { content, variant, properties, shape, facts } = part;
    const options: BlockOptions = {
      ctime: parseTime(start_timestamp) ?? ctime,
      mtime: parseTime(stop_timestamp) ?? mtime,
      container: uid,
      sequence: position,
      is_boundary: true,
      metadata: {
        entity: { type: EntityType.Turn, subtype: "assistant", variant, ...(properties && { properties }) },
        shape,
        processed_data: { ...facts, datasource: "claude" },
      },
    };
    return this.#createBlock(`${uid}_content_${entryIndex}`, content, options);
  }

  #createRawChildren(
    { source_uid: container, ctime, mtime }: PluginBlockOutput,
    texts: readonly string[],
    blockType: string,
  ): PluginBlockOutput[] {
    return texts
      .filter((text) => text.trim() !== "")
      .map((text, sequence) =>
        this.#createBlock(`${container}_child_${sequence}`, text, {
          ctime,
          mtime,
          container,
          sequence,
          metadata: { processed_data: rawFacts(blockType) },
        }),
      );
  }

  #warnOfLongTurn(messageId: string, contentIndex: number, childBlockCount: number): void {
    const details = { messageId, childBlockCount, maxChildBlocks: MAX_TURN_CHILD_BLOCKS };
    this.#context.logger.warn("Exceeded max turn child blocks, stopping blockification", {
      ...details,
      contentIndex,
    });
    this.#context.pushWarning({
      code: "CLAUDE_TURN_TOO_MANY_BLOCKS",
      message: `Stopped blockifying assistant turn ${messageId} at ${childBlockCount} child blocks`,
      details,
    });
  }
}

export function extractTurnSummary(message: ClaudeMessage): string {
  const text = entriesOf(message)
    .map(textOf)
    .find((each) => each.trim() !== "");
  return text ? summarize(text) : `<${message.sender}_message>`;
}

/** The message without its texts, which the blocks below it hold. */
export function createLightweightOriginal({ message, parent }: Pick<PlacedMessage, "message" | "parent">) {
  const { uuid, sender, created_at, updated_at, content, attachments, files } = message;
  return {
    uuid,
    sender,
    created_at,
    updated_at,
    content_block_count: content?.length ?? 0,
    content_types: [...new Set((content ?? []).map(({ type }) => type))],
    ...(attachments?.length && {
      attachments: attachments.map(({ id, file_name, file_size, file_type }) => ({
        id,
        file_name,
        file_size,
        file_type,
      })),
    }),
    ...(files?.length && { files }),
    ...(parent !== undefined && { parent }),
  };
}

const hasFiles = ({ attachments, files }: ClaudeMessage): boolean => !!attachments?.length || !!files?.length;

/** Somebody pasted a whole log or book: it is read piece by piece. */
const isLong = ({ content, text }: ClaudeMessage): boolean =>
  (text?.length ?? 0) > MAX_WHOLE_LENGTH ||
  (content ?? []).reduce((length, entry) => length + textOf(entry).length, 0) > MAX_WHOLE_LENGTH;

const timesOf = ({ created_at, updated_at }: ClaudeMessage): Times => ({
  ctime: exportTime(created_at),
  mtime: exportTime(updated_at),
});

const pathOf = ({ conversationUid, uid }: Turn): string =>
  `claude-conversations/${sanitizePathSegment(conversationUid)}/${uid}`;

/** Every character of such a text counts. */
const rawFacts = (blockType: string) => ({ blockType, datasource: "claude", contentType: "raw" });

function textOfResult({ type, title, text, json_block }: ResultItem): string {
  if (type === "knowledge" && title && text) return `[${title}]: ${text}`;
  return text || json_block || "";
}

function firstLineOf(text: string, maxLength: number): string {
  const [line = ""] = text.trim().split(/\r?\n/, 1);
  // The cut must not leave half of a character.
  return line.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, "");
}

/*
 * Turns one ChatGPT message into the blocks that the import stores. The variant of the message
 * selects a turn configuration: with one, the message becomes a wrapper block followed by child
 * blocks made from its text; without one, it becomes a single block that holds the whole text.
 * Both paths take the block id from the shared message names, the description from the turn entity
 * and the resource links from the attachment links, and both build their metadata in
 * #describeContent. Children refer to the wrapper through its id, and their number is capped with
 * a warning to the import context.
 */
import type { AbstractBasePlugin } from "../../framework/abstract-base-plugin.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { firstLine } from "../../shared/first-line.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { ChatShapes, type Shape } from "../../shared/vocabulary/shapes.ts";
import { blockifyTurnText, sanitizePathSegment } from "../ai-conversations/blockify-turn-text.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import type { MessageNames } from "../ai-conversations/message-names.ts";
import type { AttachmentLinks } from "./attachment-links.ts";
import type { ChatGptMessage } from "./export-records.ts";
import { exportTime } from "./export-time.ts";
import { getMessageBlockType, shouldDisplayMessage } from "./message-display.ts";
import { extractFaithfulContent, extractTextFromParts } from "./message-text.ts";
import { ChatGptMessageVariant, classifyChatGptMessage } from "./message-variant.ts";
import { extractTurnEntity } from "./turn-entity.ts";

interface BlockTypes {
  readonly blockType: string;
  readonly displayBlockType: string;
  /**
   * Whether processed_data names the model; a user turn leaves the key out altogether.
   */
  readonly hasModel: boolean;
}

interface TurnConfiguration extends BlockTypes {
  readonly isBoundary: boolean;
  readonly role: "user" | "assistant";
  /** Stands for a turn without text. */
  readonly emptySummary: string;
  /**
   * When false, the turn carries neither component entities nor resource references, whatever the
   * message has attached.
   */
  readonly hasComponents: boolean;
  /** When it isn't that of the message. */
  readonly shape?: Shape;
}

/** No real answer has as many blocks; what comes after them is cut off. */
export const MAX_TURN_CHILD_BLOCKS = 10_000;

/**
 * Shared by plain answers and by those with citations or code; they differ in what
 * extractTurnEntity and the components add, not here.
 */
const ASSISTANT_TURN: TurnConfiguration = {
  blockType: "assistant_turn",
  displayBlockType: "assistant_text",
  isBoundary: false,
  role: "assistant",
  emptySummary: "<assistant_message>",
  hasModel: true,
  hasComponents: true,
};
const USER_TURN: TurnConfiguration = {
  blockType: "user_turn",
  displayBlockType: "user_text",
  isBoundary: false,
  role: "user",
  emptySummary: "<user_message>",
  hasModel: false,
  hasComponents: true,
};
/**
 * The only turn that is a boundary and brings its own shape, which replaces the one in the
 * description of the message.
 */
const THINKING_TURN: TurnConfiguration = {
  blockType: "assistant_thinking",
  displayBlockType: "assistant_thinking",
  isBoundary: true,
  role: "assistant",
  emptySummary: "Thinking...",
  hasModel: true,
  hasComponents: false,
  shape: ChatShapes.turn.message.assistant(["thinking"]),
};

/** Makes the blocks of messages: one with children for what people and the assistant say, a single one for the rest. */
export class MessageBlocks {
  readonly #createBlock: AbstractBasePlugin["createBlock"];
  readonly #attachments: AttachmentLinks;
  readonly #names: MessageNames;

  constructor(
    createBlock: AbstractBasePlugin["createBlock"],
    attachments: AttachmentLinks,
    names: MessageNames,
  ) {
    this.#createBlock = createBlock;
    this.#attachments = attachments;
    this.#names = names;
  }

  /**
   * The index becomes the sequence of the block within its conversation. A turn returns its
   * wrapper first and then its children in order; any other message returns exactly one block.
   */
  async build(
    message: ChatGptMessage,
    conversationId: string,
    index: number,
    context: PluginContext,
  ): Promise<PluginBlockOutput[]> {
    const configuration = turnConfigurationOf(message);
    return configuration
      ? this.emitCompoundTurnBlocks(message, conversationId, index, context, configuration)
      : [this.buildMessageBlock(message, conversationId, index)];
  }

  /** The turn, which shows itself by its first line, and below it its text. */
  async emitCompoundTurnBlocks(
    message: ChatGptMessage,
    conversationId: string,
    index: number,
    context: PluginContext,
    configuration: TurnConfiguration,
  ): Promise<PluginBlockOutput[]> {
    const uid = this.#names.nameOf(message.id, conversationId);
    // The component entities are taken out of the description because they go into the metadata
    // separately, once enriched with their resource URIs. Spreading the whole entity would bring
    // the raw ones back in when the final list is empty.
    const { component_entities, ...description } = extractTurnEntity(message, conversationId);
    // Snippet entities are left off a turn, whereas the block of a single message keeps them.
    const components = configuration.hasComponents
      ? this.#attachments
          .enrichComponentEntitiesWithResourceUris(component_entities, uid)
          .filter(({ entity_type }) => entity_type !== EntityType.Snippet)
      : [];
    const text = extractTextFromParts(message);
    // The wrapper holds just a summary, so a message with nothing but a picture shows the
    // placeholder of its configuration, such as "<user_message>".
    const wrapper = this.#createBlock(uid, firstLine(text) || configuration.emptySummary, {
      ...placeOf(message, conversationId, index),
      is_boundary: configuration.isBoundary,
      metadata: {
        ...description,
        ...(configuration.shape && { shape: configuration.shape }),
        ...this.#describeContent(message, components, configuration, new Set(hashesOf(components))),
      },
    });
    // The wrapper's id is passed as the container, which is what ties the children to their turn.
    // Their sequence starts again at 0 inside it.
    const children = await this.blockifyTextContent(text, uid, message, conversationId, configuration.role);
    return [wrapper, ...limitChildren(children, wrapper, configuration, context)];
  }

  async blockifyTextContent(
    text: string,
    container: string,
    message: ChatGptMessage,
    conversationId: string,
    role: "user" | "assistant",
  ): Promise<PluginBlockOutput[]> {
    const { id } = message;
    // The children take the times of the message, so they agree with their wrapper. The note id is
    // derived from the container id and thus differs from turn to turn as long as those ids do.
    return blockifyTurnText({
      text,
      role,
      datasource: "chatgpt",
      container,
      firstSequence: 0,
      noteId: `${container}_text`,
      noteTitle: id,
      notePath: `chatgpt-conversations/${sanitizePathSegment(conversationId)}/${id}/text`,
      ...messageTimes(message),
    });
  }

  buildMessageBlock(message: ChatGptMessage, conversationId: string, index: number): PluginBlockOutput {
    const uid = this.#names.nameOf(message.id, conversationId);
    const { component_entities, ...description } = extractTurnEntity(message, conversationId);
    const components = this.#attachments.enrichComponentEntitiesWithResourceUris(component_entities, uid);
    const types = { blockType: "message", displayBlockType: getMessageBlockType(message), hasModel: true };
    return this.#createBlock(uid, extractFaithfulContent(message), {
      ...placeOf(message, conversationId, index),
      metadata: {
        ...description,
        ...this.#describeContent(message, components, types, hashesOf(components)),
      },
    });
  }

  /**
   * Shared by turns and single blocks. The hashes come in separately because a turn passes them as
   * a set, so a file attached twice gives it one reference, while a single block passes a plain
   * list.
   */
  #describeContent(
    message: ChatGptMessage,
    components: readonly EmbeddedEntity[],
    { blockType, displayBlockType, hasModel }: BlockTypes,
    hashes: Iterable<string>,
  ) {
    // With no components the key is absent rather than an empty list, since spreading false adds
    // nothing. The block type is stated twice: once as stored and once as displayed.
    return {
      ...(components.length > 0 && { component_entities: components }),
      original: originalOf(message),
      processed_data: {
        blockType,
        datasource: "chatgpt",
        ...(hasModel && { model_slug: message.metadata.model_slug }),
        author_role: message.author.role,
        message_type: message.content.content_type,
      },
      display_metadata: {
        shouldDisplay: shouldDisplayMessage(message),
        blockType: displayBlockType,
        ...this.#resourceRefs(hashes),
      },
    };
  }

  #resourceRefs(hashes: Iterable<string>) {
    const resourceRefs = Array.from(hashes, (sha256) => this.#attachments.displayReferenceOf(sha256));
    // Yields false for an empty list, which the caller spreads into nothing.
    return resourceRefs.length > 0 && { resourceRefs };
  }
}

/**
 * Undefined means a single block. Tool and system messages end there, as does any variant that has
 * no case of its own.
 */
function turnConfigurationOf(message: ChatGptMessage): TurnConfiguration | undefined {
  const { recipient } = message;
  switch (classifyChatGptMessage(message)) {
    case ChatGptMessageVariant.ASSISTANT:
    case ChatGptMessageVariant.ASSISTANT_WITH_CITATIONS:
    case ChatGptMessageVariant.ASSISTANT_WITH_CODE:
      return ASSISTANT_TURN;
    case ChatGptMessageVariant.USER:
      return USER_TURN;
    case ChatGptMessageVariant.ASSISTANT_THINKING:
      return THINKING_TURN;
    case ChatGptMessageVariant.ASSISTANT_SEARCH_REASONING:
      // Reasoning addressed to nobody in particular is shown as thinking. Addressed to a tool, say
      // with the recipient "web.run", it is a request and stays a single block.
      return !recipient || recipient === "all" ? THINKING_TURN : undefined;
    default:
      return undefined;
  }
}

/**
 * Here the container is the conversation and the sequence is the message's index in it, unlike for
 * the child blocks, whose container is the turn.
 */
function placeOf(message: ChatGptMessage, container: string, sequence: number) {
  return { ...messageTimes(message), container, sequence, is_entry: false };
}

function messageTimes({ create_time, update_time }: ChatGptMessage): { ctime: Date; mtime: Date } {
  // A message that was never updated counts as modified when it was created; || lets an update
  // time of 0 fall back as well.
  return { ctime: exportTime(create_time), mtime: exportTime(update_time || create_time) };
}

/** The message without its text, which the blocks hold, and with its parent where another message stands before it. */
function originalOf(message: ChatGptMessage) {
  const { id, author, create_time, update_time, status, end_turn, weight, recipient, parent } = message;
  const kept = { id, author, create_time, update_time, status, end_turn, weight, recipient };
  // Only undefined leaves the key out; a parent of null would be kept.
  return parent === undefined ? kept : { ...kept, parent };
}

function hashesOf(entities: readonly EmbeddedEntity[]): string[] {
  // Entities whose properties hold no hash, or one that isn't a string, give no reference.
  return entities.flatMap(({ entity_properties: { sha256 } }) =>
    typeof sha256 === "string" ? [sha256] : [],
  );
}

function limitChildren(
  children: readonly PluginBlockOutput[],
  { source_uid: messageId }: PluginBlockOutput,
  { blockType }: TurnConfiguration,
  context: PluginContext,
): readonly PluginBlockOutput[] {
  // The wrapper isn't counted. Exactly 10,000 children pass untouched; with 10,001 the last is
  // dropped, and both the log and the import warning report the full count.
  if (children.length <= MAX_TURN_CHILD_BLOCKS) return children;
  const details = { messageId, childBlockCount: children.length, maxChildBlocks: MAX_TURN_CHILD_BLOCKS };
  context.logger.warn("[ChatGPT] Exceeded max turn child blocks, truncating", details);
  context.pushWarning({
    code: "CHATGPT_TURN_TOO_MANY_BLOCKS",
    message: `Truncated ${blockType} ${messageId} at ${MAX_TURN_CHILD_BLOCKS} child blocks`,
    details,
  });
  return children.slice(0, MAX_TURN_CHILD_BLOCKS);
}

import { sourceTimeOrEpoch } from "../../../framework/source-time-or-epoch.ts";
import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS, type PropertyFlags } from "../../../shared/vocabulary/property-flags.ts";
import { ChatShapes, MessageVariants } from "../../../shared/vocabulary/shapes.ts";
import { toBoolean } from "../../../shared/vocabulary/to-boolean.ts";
import type { IMessageAttachmentMetadata } from "../attachments/attachment-records.ts";
import type { ChatMessage, ChatRow } from "../messages-rows.ts";
import { createAttachmentComponentEntity } from "./attachment-entities.ts";
import { convertTimestamp } from "./messages-time.ts";
import { extractSystemEventEntity, isSystemEvent } from "./system-event.ts";

const PLATFORM = "imessage";
const GROUP_STYLE = 43;
const DIRECT_STYLE = 45;

/** Each chat has a `group_id` by now, also one between two people. Its style tells them apart, where it is known. */
export function isGroupChat({
  style,
  group_id,
  room_name,
}: Pick<ChatRow, "style" | "group_id" | "room_name">) {
  if (style === GROUP_STYLE || style === DIRECT_STYLE) return style === GROUP_STYLE;
  return Boolean(group_id || room_name);
}

export const IMessageConversationVariantDetector = {
  detect: (chat: ChatRow): string => (isGroupChat(chat) ? "group-conversation" : "direct-conversation"),
};

export const IMessageMessageVariantDetector = {
  detect({ cache_has_attachments, subject, text, attributedBody }: ChatMessage): string {
    if (!cache_has_attachments) return MessageVariants.TEXT;
    // The places of pictures alone are no text.
    const hasText = text === null ? attributedBody !== null : text.replaceAll("\uFFFC", "").trim() !== "";
    return hasText || subject?.trim() ? MessageVariants.TEXT_AND_MEDIA : MessageVariants.MEDIA;
  },
};

interface ConversationFacts {
  readonly messageCount: number;
  /** Names, or addresses where no name is known. */
  readonly participants?: readonly string[];
  readonly hasAttachments?: boolean;
  readonly time: Date | undefined;
}

export function extractConversationEntity(chat: ChatRow, facts: ConversationFacts) {
  const { messageCount, participants = [], hasAttachments = false } = facts;
  const variant = IMessageConversationVariantDetector.detect(chat);
  const title = chat.display_name || chat.room_name;
  const time = sourceTimeOrEpoch(facts.time).toISOString();
  return {
    entity: {
      type: EntityType.Conversation,
      subtype: "human-dialogue",
      variant,
      properties: {
        conversation_id: chat.guid,
        ...(title && { title }),
        created_at: time,
        updated_at: time,
        turn_count: messageCount,
        participants,
        has_attachments: hasAttachments,
        platform: PLATFORM,
        variant,
      },
    },
    shape: ChatShapes.container.conversation(),
  };
}

/** For what happened in the chat, the name is that of whom it happened to. */
export function extractMessageEntity(
  message: ChatMessage,
  attachments: readonly IMessageAttachmentMetadata[],
  name: string | undefined,
) {
  if (isSystemEvent(message))
    return { ...extractSystemEventEntity(message, name), component_entities: undefined };
  const subtype = message.isGroupChat ? "group" : "direct";
  const variant = IMessageMessageVariantDetector.detect(message);
  const components = attachments.map(createAttachmentComponentEntity);
  return {
    entity: {
      type: EntityType.Message,
      subtype,
      variant,
      properties: mapMessageProperties(message, name, variant),
    },
    shape: ChatShapes.turn.message[subtype](),
    propertyFlags: flagsOf(message, attachments, components),
    component_entities: components.length > 0 ? components : undefined,
  };
}

export function mapMessageProperties(message: ChatMessage, senderName: string | undefined, variant: string) {
  const isOwn = message.is_from_me === 1;
  const { thread_originator_guid, thread_originator_part, expressive_send_style_id } = message;
  const editedAt = convertTimestamp(message.date_edited);
  return {
    // Between two people, what the user wrote bears the address of the other one.
    sender: isOwn ? "self" : (message.handle_id ?? "unknown"),
    ...(senderName && !isOwn && { sender_name: senderName }),
    ...(message.chat_guid !== null && { channel: message.chat_guid }),
    timestamp: sourceTimeOrEpoch(convertTimestamp(message.date)).toISOString(),
    ...(message.reply_to_guid !== null && { reply_to: message.reply_to_guid }),
    ...(thread_originator_guid !== null && { thread_originator: thread_originator_guid }),
    ...(thread_originator_part !== null && { thread_originator_part }),
    ...(expressive_send_style_id !== null && { send_effect: expressive_send_style_id }),
    ...(editedAt && { edited_at: editedAt.toISOString() }),
    has_media: toBoolean(message.cache_has_attachments),
    ...flag("is_from_me", message.is_from_me),
    ...flag("is_delivered", message.is_delivered),
    ...flag("is_read", message.is_read),
    platform: PLATFORM,
    variant,
  };
}

const flag = (name: string, value: number | null) => value !== null && { [name]: toBoolean(value) };

const MEDIA = /^(?:image|video|audio)\//;

function flagsOf(
  { cache_has_attachments }: ChatMessage,
  attachments: readonly IMessageAttachmentMetadata[],
  components: readonly ComponentEntity[],
): PropertyFlags {
  const has = (family: string, type: string) =>
    attachments.some(({ mimeType }) => mimeType.startsWith(`${family}/`)) ||
    components.some(({ entity_type }) => entity_type === type);
  return {
    ...DEFAULT_PROPERTY_FLAGS,
    hasImage: has("image", EntityType.Image),
    hasVideo: has("video", EntityType.Video),
    hasAudio: has("audio", EntityType.Audio),
    hasDocument:
      attachments.some(({ mimeType }) => !MEDIA.test(mimeType)) ||
      components.some(({ entity_type }) => entity_type === EntityType.File),
    hasAttachments: Boolean(cache_has_attachments),
  };
}

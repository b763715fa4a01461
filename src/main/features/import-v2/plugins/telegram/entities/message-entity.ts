/*
 * Describes a message as an entity with its embedded media, its shape and its property flags. The
 * type of the chat gives the subtype, while the media components, listed first, decide the variant
 * and most of the flags. What the message itself can't tell, such as its chat, its final time and
 * whether the owner sent it, comes from the caller as its place.
 */
import { isRecord } from "../../../../../../../shared/values.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import type { PropertyFlags } from "../../../shared/vocabulary/property-flags.ts";
import { ChatShapes, MessageVariants, type Shape } from "../../../shared/vocabulary/shapes.ts";
import type { EmbeddedEntity } from "../../ai-conversations/embedded-entity.ts";
import { type ChatKind, classifyChatType } from "../chat-types.ts";
import type { TelegramMessage } from "../export-records.ts";
import { joinText } from "../message-text.ts";
import { senderNameOf } from "../sender.ts";
import { listMediaComponents } from "./media-components.ts";

export interface MessagePlace {
  readonly chatUid: string;
  readonly chatType: string | null | undefined;
  readonly isFromMe: boolean;
  /** That of its block. */
  readonly time: Date;
}

type MessageSubtype = "direct" | "group" | "broadcast";

/**
 * Keyed by ChatKind, so a new kind won't compile without a subtype. Bots and saved messages count
 * as private and become "direct".
 */
const SUBTYPES: Readonly<Record<ChatKind, MessageSubtype>> = {
  private: "direct",
  group: "group",
  channel: "broadcast",
};

export function extractMessageEntity(message: TelegramMessage, place: MessagePlace) {
  const subtype = SUBTYPES[classifyChatType(place.chatType)];
  const components = listMediaComponents(message);
  const variant = detectMessageVariant(message, components.length > 0);
  return {
    entity: {
      type: EntityType.Message,
      subtype,
      variant,
      properties: mapMessageProperties(message, place, variant),
    },
    ...(components.length > 0 && { component_entities: components }),
    shape: shapeOf(message, subtype, place.isFromMe),
    propertyFlags: flagsOf(message, components),
  };
}

/**
 * Service messages keep their variant even with a photo, as when a group picture changes. A
 * caption of nothing but whitespace counts as no text.
 */
function detectMessageVariant(message: TelegramMessage, hasMedia: boolean): string {
  if (message.type === "service") return "service";
  if (!hasMedia) return MessageVariants.TEXT;
  return joinText(message.text).trim() === "" ? MessageVariants.MEDIA : MessageVariants.TEXT_AND_MEDIA;
}

function mapMessageProperties(message: TelegramMessage, place: MessagePlace, variant: string) {
  // The sender is the id where there is one, since names can change or repeat. A media_type alone
  // is enough for has_media, even though no component is made without a photo or a file.
  const { from, from_id, reply_to_message_id, forwarded_from, photo, file, media_type } = message;
  return {
    sender: from_id ?? from ?? "unknown",
    sender_name: senderNameOf(message),
    channel: place.chatUid,
    timestamp: place.time.toISOString(),
    reply_to: reply_to_message_id == null ? undefined : String(reply_to_message_id),
    forwarded_from: forwarded_from ?? undefined,
    has_media: Boolean(photo || file || media_type),
    is_from_me: place.isFromMe,
    platform: "telegram",
    variant,
  };
}

/**
 * The first match wins: a forwarded message that is also a reply has the shape of a forward, and
 * the owner's own reply that of a reply. The subtype only counts for other people's plain
 * messages.
 */
function shapeOf(message: TelegramMessage, subtype: MessageSubtype, isFromMe: boolean): Shape {
  const shapes = ChatShapes.turn.message;
  if (message.forwarded_from) return shapes.forward();
  if (message.reply_to_message_id != null) return shapes.reply();
  return isFromMe ? shapes.user() : shapes[subtype]();
}

function flagsOf(message: TelegramMessage, components: readonly EmbeddedEntity[]): PropertyFlags {
  const has = (type: EntityType) => components.some(({ entity_type }) => entity_type === type);
  // A text is a string or a list that mixes strings with formatted parts. Wrapping a lone string
  // lets both go the same way, and a null text is dropped by the filter below.
  const parts: readonly unknown[] = Array.isArray(message.text) ? message.text : [message.text];
  const text = parts.filter((part) => typeof part === "string").join("");
  // A sticker counts as an image even when the message names no file for it.
  const hasImage = has(EntityType.Image) || message.media_type === "sticker";
  return {
    hasImage,
    hasVideo: has(EntityType.Video),
    hasAudio: has(EntityType.Audio),
    hasDocument: has(EntityType.File),
    hasAttachments: hasImage || components.length > 0,
    hasCodeBlock: /```.*```/s.test(text),
    hasLink: /https?:\/\/\S/.test(text) || parts.some((part) => isRecord(part) && part.type === "link"),
  };
}

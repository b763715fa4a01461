/*
 * Builds the block of a message by joining its row with what the build context holds for its GUID:
 * attachments, enrichment and reactions. `buildMessageBlock` first settles which name counts,
 * because both the entity and the content are made with it, and then adds those parts that exist.
 * The context is only read. The tallies in `matched` are changed, and they belong to the caller.
 */
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { parsePayloadData } from "../enrichment/payload-data.ts";
import { enrichComponentEntitiesWithResourceUris } from "../entities/attachment-entities.ts";
import { extractMessageEntity } from "../entities/message-entities.ts";
import { convertTimestamp, toUnixSeconds } from "../entities/messages-time.ts";
import { isSystemEvent } from "../entities/system-event.ts";
import type { ChatMessage } from "../messages-rows.ts";
import { type IMessageBuildContext, nameOfAddress } from "./build-context.ts";
import { buildContentChain } from "./content-chain.ts";
import { createBlock } from "./create-block.ts";
import type { IMessageReaction } from "./reaction-index.ts";

export interface MatchedHandles {
  /** Messages whose sender has a name. */
  handlesMatched: number;
  /**
   * Holds addresses, not names, so a person who writes from two addresses counts twice.
   */
  readonly uniqueHandlesMatched: Set<string>;
}

export function buildMessageBlock(
  message: ChatMessage,
  context: IMessageBuildContext,
  matched: MatchedHandles,
): PluginBlockOutput {
  const { guid, handle_id: address, chat_guid } = message;
  const senderName = nameOfAddress(address, context);
  // Counts the sender even where an event goes on to use the name of someone else.
  if (senderName !== undefined) {
    matched.handlesMatched += 1;
    matched.uniqueHandlesMatched.add(address);
  }
  const isEvent = isSystemEvent(message);
  // An event is told of the person it concerns: if Ann removes Bob and the row names Bob, this is
  // Bob, though Ann is the sender.
  const name = isEvent ? findParticipant(message, senderName, context) : senderName;
  const attachments = context.attachmentsByMessageGuid.get(guid) ?? [];
  // The components are taken out of the rest, so that only the ones completed with their resources
  // get into the metadata.
  const { component_entities, ...described } = extractMessageEntity(message, attachments, name);
  const components = enrichComponentEntitiesWithResourceUris(component_entities, context.resourceRegistry);
  const payload = parsePayloadData(message.payload_data, message.balloon_bundle_id);
  const enrichment = context.enrichedMessages.get(guid);
  const reactions = listReactions(guid, context);

  const time = convertTimestamp(message.date);
  // A time that cannot be converted is left out of the additional dates, rather than entered as
  // empty.
  const [dateRead, dateDelivered] = [message.date_read, message.date_delivered].map(convertTimestamp);
  // Counts the components that were made, whereas `hasAttachments` repeats the flag of the row.
  // The two can differ.
  const attachmentCount = components?.length ?? 0;
  // In the metadata, the enrichment is spread last, so its keys win over equal ones before it. If
  // there is none, the spread adds nothing.
  return createBlock(guid, buildContentChain(isEvent, message, name, enrichment, payload), {
    ctime: time,
    mtime: time,
    container: chat_guid || null,
    // Its time is its place: after a synchronisation, the rows stand in any order.
    sequence: Math.floor(toUnixSeconds(message.date) ?? 0),
    additional_dates: {
      ...(dateRead && { date_read: dateRead }),
      ...(dateDelivered && { date_delivered: dateDelivered }),
    },
    metadata: {
      ...described,
      original: originalOf(message),
      processed_data: {
        blockType: "message",
        datasource: "imessage",
        rowID: message.message_ROWID,
        isFromMe: message.is_from_me === 1,
        hasAttachments: message.cache_has_attachments === 1,
        attachmentCount,
        ...(message.service && { service: message.service }),
      },
      display_metadata: { shouldDisplay: true, blockType: "message", hasMedia: attachmentCount > 0 },
      ...(components && { component_entities: components }),
      ...(payload?.provider === "url-preview" && { linkPreview: payload.data }),
      ...(payload && { payloadData: payload }),
      ...(reactions.length > 0 && { reactions }),
      ...enrichment,
    },
  });
}

/** Who came, left or was removed: the one whom the event names, else whoever caused it. */
function findParticipant(
  { other_handle, is_from_me, handle_id }: ChatMessage,
  senderName: string | undefined,
  context: IMessageBuildContext,
): string | undefined {
  // Nobody else is named, so whoever caused the event is meant: "You" for one's own, else the
  // sender's name or address. "self" is no address that could be shown, so it yields no name.
  if (!other_handle) {
    if (is_from_me === 1) return "You";
    return senderName ?? (handle_id === "self" ? undefined : handle_id);
  }
  // The column is taken for the row of a handle: "7" becomes the address in row 7. If there is no
  // such row, or the value is no number, the value itself is used as the address.
  const address =
    context.handleMap.get(Number.parseInt(String(other_handle), 10))?.id ?? String(other_handle);
  return nameOfAddress(address, context) ?? address;
}

/** Those that were not taken back, with the names that people know. */
function listReactions(guid: string, context: IMessageBuildContext): IMessageReaction[] {
  // Keeps the order of the index. A message without reactions gives an empty list, and the block
  // then has no `reactions` at all.
  const reactions = context.reactionIndex.get(guid)?.filter(({ removed }) => !removed) ?? [];
  return reactions.map((reaction) => {
    const senderName = nameOfAddress(reaction.sender, context);
    // A name goes into a copy, since the reaction itself belongs to the index that all messages
    // share.
    return senderName === undefined ? reaction : { ...reaction, senderName };
  });
}

/**
 * Keeps chosen columns as the database has them. Text, subject and payload are not among them, as
 * the content and `payloadData` are made from those.
 */
function originalOf(message: ChatMessage) {
  const { message_ROWID, guid, chat_guid, handle_id, destination_caller_id, is_from_me, is_read } = message;
  const { is_delivered, is_sent, is_empty, is_audio_message, is_played, type, service, item_type } = message;
  const { reply_to_guid, thread_originator_guid, thread_originator_part } = message;
  const { associated_message_guid, associated_message_type, expressive_send_style_id } = message;
  const { cache_has_attachments, group_title, group_action_type } = message;
  return {
    message_ROWID,
    guid,
    chat_guid,
    handle_id,
    destination_caller_id,
    is_from_me,
    is_read,
    is_delivered,
    is_sent,
    is_empty,
    is_audio_message,
    is_played,
    type,
    service,
    item_type,
    reply_to_guid,
    thread_originator_guid,
    thread_originator_part,
    associated_message_guid,
    associated_message_type,
    expressive_send_style_id,
    cache_has_attachments,
    group_title,
    group_action_type,
  };
}

import { DatasourceSubtypes } from "../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../shared/vocabulary/property-flags.ts";
import { ChatShapes, DocumentShapes, TimelineShapes } from "../../shared/vocabulary/shapes.ts";
import { UNKNOWN_TIME } from "./item-entities.ts";

export interface ArchiveCounts {
  readonly tweetCount: number;
  readonly dmConversationCount: number;
  readonly dmMessageCount: number;
  readonly groupConversationCount: number;
  readonly groupMessageCount: number;
}

export interface ConversationSpan {
  readonly first: Date;
  readonly last: Date;
}

const propertyFlags = DEFAULT_PROPERTY_FLAGS;
const UNDATED = { created_at: UNKNOWN_TIME, updated_at: UNKNOWN_TIME };
const { Twitter } = DatasourceSubtypes;

export function extractTwitterArchiveEntity(counts: ArchiveCounts) {
  const { tweetCount, dmMessageCount, groupMessageCount } = counts;
  const conversationCount = counts.dmConversationCount + counts.groupConversationCount;
  const properties = {
    platform: "twitter",
    title: "Twitter/X Archive",
    description: `Archive containing ${tweetCount} tweets and ${conversationCount} conversations`,
    entry_count: tweetCount + dmMessageCount + groupMessageCount,
    ...UNDATED,
    is_archived: true,
  };
  return {
    entity: { type: EntityType.Feed, subtype: Twitter.feed, properties },
    shape: TimelineShapes.container.archive(),
    propertyFlags,
  };
}

export function extractMainFeedEntity(tweetCount: number) {
  const properties = {
    platform: "twitter",
    title: "Main Feed",
    description: `Timeline containing ${tweetCount} tweets`,
    entry_count: tweetCount,
    ...UNDATED,
    is_archived: false,
  };
  return {
    entity: { type: EntityType.Feed, subtype: Twitter.timeline, properties },
    shape: TimelineShapes.entry.feed(),
    propertyFlags,
  };
}

export const extractDMCollectionEntity = (conversationCount: number, messageCount: number) =>
  extractCollectionEntity(Twitter.dm_collection, {
    title: "Direct Messages",
    description: `${conversationCount} conversations with ${messageCount} total messages`,
    ...UNDATED,
    item_count: conversationCount,
    tags: ["dm", "direct-messages"],
  });

export const extractGroupCollectionEntity = (conversationCount: number, messageCount: number) =>
  extractCollectionEntity(Twitter.group_collection, {
    title: "Group Conversations",
    description: `${conversationCount} group conversations with ${messageCount} total messages`,
    ...UNDATED,
    item_count: conversationCount,
    tags: ["groups", "group-conversations"],
  });

const extractCollectionEntity = (subtype: string, properties: Readonly<Record<string, unknown>>) => ({
  entity: { type: EntityType.Collection, subtype, properties },
  shape: DocumentShapes.container.file(),
  propertyFlags,
});

export const extractDMConversationEntity = (id: string, turnCount: number, span: ConversationSpan) =>
  extractConversationEntity(id, titleOfDirect(id), id.split("-"), turnCount, span);

/** The archive doesn't tell who is in a group, only who wrote there. */
export const extractGroupConversationEntity = (
  id: string,
  writers: readonly string[],
  turnCount: number,
  span: ConversationSpan,
) => extractConversationEntity(id, titleOfGroup(writers, turnCount), writers, turnCount, span);

export const titleOfDirect = (id: string): string =>
  `Conversation with ${id.split("-").filter(Boolean).join(", ")}`;

export const titleOfGroup = (writers: readonly string[], turnCount: number): string =>
  `Group: ${writers.length} participants (${turnCount} messages)`;

function extractConversationEntity(
  id: string,
  title: string,
  participants: readonly string[],
  turnCount: number,
  { first, last }: ConversationSpan,
) {
  const properties = {
    conversation_id: id,
    title,
    created_at: first.toISOString(),
    updated_at: last.toISOString(),
    turn_count: turnCount,
    participants,
    has_attachments: false,
    platform: "twitter",
  };
  return {
    entity: { type: EntityType.Conversation, subtype: "human-dialogue", properties },
    shape: ChatShapes.container.conversation(),
    propertyFlags,
  };
}

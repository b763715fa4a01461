import type { AbstractBasePlugin } from "../../framework/abstract-base-plugin.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { EmbeddedEntity } from "../ai-conversations/embedded-entity.ts";
import type { Conversation, DirectMessage, Tweet } from "./archive-records.ts";
import { readArchiveTime } from "./archive-time.ts";
import {
  type ArchiveCounts,
  type ConversationSpan,
  extractDMCollectionEntity,
  extractDMConversationEntity,
  extractGroupCollectionEntity,
  extractGroupConversationEntity,
  extractMainFeedEntity,
  extractTwitterArchiveEntity,
  titleOfDirect,
  titleOfGroup,
} from "./container-entities.ts";
import { DIRECT_CONVERSATIONS, GROUP_CONVERSATIONS } from "./conversation-list.ts";
import { extractDMEntity, extractTweetEntity, type XArchiveOwner } from "./item-entities.ts";
import { findMediaLink } from "./link-targets.ts";
import { listMediaIds } from "./list-media-ids.ts";
import { enrichComponentEntitiesWithResourceUris, type MediaLinks, type ShownFile } from "./media-links.ts";

const ROOT_UID = "twitter-export-root";
export const FEED_UID = "twitter-main-feed";
export const FEED_TITLE = "Main Feed";

/** Where a message stands in its conversation. */
export interface MessagePlace {
  readonly container: string;
  readonly sequence: number;
}

/** Makes the blocks of an archive. */
export class ArchiveBlocks {
  readonly #createBlock: AbstractBasePlugin["createBlock"];
  readonly #media: MediaLinks;
  readonly #owner: XArchiveOwner;

  constructor(createBlock: AbstractBasePlugin["createBlock"], media: MediaLinks, owner: XArchiveOwner) {
    this.#createBlock = createBlock;
    this.#media = media;
    this.#owner = owner;
  }

  buildArchiveRootBlock(counts: ArchiveCounts, mediaFileCount: number): PluginBlockOutput {
    const { tweetCount, dmConversationCount, groupConversationCount } = counts;
    const conversationCount = dmConversationCount + groupConversationCount;
    const summary = `${tweetCount} tweets, ${conversationCount} conversations, ${mediaFileCount} media files`;
    return this.#createBlock(ROOT_UID, "Twitter/X Archive", {
      sequence: -1,
      structure_type: "set",
      is_boundary: true,
      is_entry: false,
      metadata: {
        ...extractTwitterArchiveEntity(counts),
        display_metadata: { shouldDisplay: true, blockType: "twitter-archive", summary },
      },
    });
  }

  buildMainFeedBlock(tweetCount: number): PluginBlockOutput {
    const summary = `${tweetCount} tweets`;
    return this.#createBlock(FEED_UID, FEED_TITLE, {
      container: ROOT_UID,
      sequence: 0,
      is_boundary: true,
      is_entry: true,
      metadata: {
        ...extractMainFeedEntity(tweetCount),
        display_metadata: { shouldDisplay: true, blockType: "twitter-feed", summary },
      },
    });
  }

  buildTweetBlock(tweet: Tweet, id: string, sequence: number): PluginBlockOutput {
    const files = this.#media.filesOf("tweet", id, id, listMediaIds(tweet));
    const { component_entities, ...described } = extractTweetEntity(
      tweet,
      files.map(({ attachment }) => attachment),
      this.#owner,
    );
    const { created_at, retweeted, favorite_count, retweet_count } = tweet;
    const media_link = findMediaLink(tweet);
    const time = readArchiveTime(created_at);
    return this.#createBlock(id, tweet.full_text, {
      ctime: time,
      mtime: time,
      container: FEED_UID,
      sequence,
      metadata: {
        ...described,
        original: {
          id_str: id,
          created_at,
          retweeted,
          favorite_count,
          retweet_count,
          ...(media_link && { media_link }),
        },
        ...describeMedia("tweet", files, component_entities),
      },
    });
  }

  buildDMCollectionBlock(conversationCount: number, messageCount: number): PluginBlockOutput {
    const summary = `${conversationCount} conversations with ${messageCount} messages`;
    return this.#createBlock(DIRECT_CONVERSATIONS.collectionUid, "Direct Messages", {
      container: ROOT_UID,
      sequence: 1,
      structure_type: "set",
      is_boundary: true,
      is_entry: true,
      metadata: {
        ...extractDMCollectionEntity(conversationCount, messageCount),
        display_metadata: { shouldDisplay: true, blockType: "dm-collection", summary },
      },
    });
  }

  buildGroupCollectionBlock(
    conversationCount: number,
    messageCount: number,
    sequence: number,
  ): PluginBlockOutput {
    const summary = `${conversationCount} group conversations with ${messageCount} messages`;
    return this.#createBlock(GROUP_CONVERSATIONS.collectionUid, "Group Conversations", {
      container: ROOT_UID,
      sequence,
      structure_type: "set",
      is_boundary: true,
      is_entry: true,
      metadata: {
        ...extractGroupCollectionEntity(conversationCount, messageCount),
        display_metadata: { shouldDisplay: true, blockType: "group-conversation-collection", summary },
      },
    });
  }

  buildDMConversationBlock(conversation: Conversation, ordinal: number): PluginBlockOutput {
    const { conversationId: id, messages } = conversation;
    const span = findSpan(conversation);
    return this.#createBlock(`dm-conversation-${id}`, titleOfDirect(id), {
      ...describePlace(span, DIRECT_CONVERSATIONS.collectionUid, ordinal),
      metadata: {
        ...extractDMConversationEntity(id, messages.length, span),
        original: { conversationId: id, messageCount: messages.length },
        display_metadata: { shouldDisplay: true, blockType: "dm-conversation" },
      },
    });
  }

  buildGroupConversationBlock(conversation: Conversation, ordinal: number): PluginBlockOutput {
    const { conversationId: id, messages } = conversation;
    const span = findSpan(conversation);
    const writers = listWriters(conversation);
    return this.#createBlock(`group-conversation-${id}`, titleOfGroup(writers, messages.length), {
      ...describePlace(span, GROUP_CONVERSATIONS.collectionUid, ordinal),
      metadata: {
        ...extractGroupConversationEntity(id, writers, messages.length, span),
        original: { conversationId: id, messageCount: messages.length },
        display_metadata: { shouldDisplay: true, blockType: "group-conversation" },
      },
    });
  }

  buildDMMessageBlock(message: DirectMessage, id: string, place: MessagePlace): PluginBlockOutput {
    return this.#buildMessageBlock("dm", message, id, place);
  }

  buildGroupMessageBlock(message: DirectMessage, id: string, place: MessagePlace): PluginBlockOutput {
    return this.#buildMessageBlock("group", message, id, place);
  }

  #buildMessageBlock(
    kind: "dm" | "group",
    message: DirectMessage,
    id: string,
    place: MessagePlace,
  ): PluginBlockOutput {
    const isGroup = kind === "group";
    const uid = `${kind}-message-${id}`;
    const files = this.#media.filesOf(isGroup ? "dm-group" : "dm", id, uid);
    const attachments = files.map(({ attachment }) => attachment);
    const { component_entities, ...described } = extractDMEntity(message, attachments, isGroup, this.#owner);
    const { senderId, recipientId, createdAt } = message;
    const time = readArchiveTime(createdAt);
    return this.#createBlock(uid, message.text, {
      ctime: time,
      mtime: time,
      ...place,
      metadata: {
        ...described,
        original: { id, senderId, recipientId, createdAt },
        ...describeMedia(`${kind}-message`, files, component_entities),
      },
    });
  }
}

function describeMedia(
  blockType: string,
  files: readonly ShownFile[],
  entities: readonly EmbeddedEntity[] = [],
) {
  const hasMedia = files.length > 0;
  const resourceRefs = [...new Set(files.flatMap(({ stored }) => stored?.sha256 ?? []))];
  return {
    ...(hasMedia && { component_entities: enrichComponentEntitiesWithResourceUris(entities, files) }),
    processed_data: {
      blockType,
      datasource: "x-twitter",
      ...(hasMedia && { attachments: files.map(({ attachment }) => attachment) }),
    },
    display_metadata: {
      shouldDisplay: true,
      blockType,
      hasMedia,
      ...(resourceRefs.length > 0 && { resourceRefs }),
    },
  };
}

const describePlace = ({ first, last }: ConversationSpan, container: string, sequence: number) => ({
  ctime: first,
  mtime: last,
  container,
  sequence,
  is_boundary: true,
  is_entry: true,
});

const listWriters = ({ messages }: Conversation): readonly string[] =>
  [...new Set(messages.flatMap(({ messageCreate }) => messageCreate?.senderId ?? []))].sort();

/** Goes by the messages whose time can be read. */
function findSpan({ messages }: Conversation): ConversationSpan {
  const times = messages.flatMap(
    ({ messageCreate }) => readArchiveTime(messageCreate?.createdAt)?.getTime() ?? [],
  );
  const earliest = times.reduce((one, other) => Math.min(one, other), times[0] ?? 0);
  const latest = times.reduce((one, other) => Math.max(one, other), 0);
  return { first: new Date(earliest), last: new Date(latest) };
}

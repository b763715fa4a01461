import { DatasourceSubtypes } from "../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import {
  ChatShapes,
  type MessageVariant,
  MessageVariants,
  type PostVariant,
  PostVariants,
  TimelineShapes,
} from "../../shared/vocabulary/shapes.ts";
import { normalizeHashtags, normalizeMentions } from "../../shared/vocabulary/source-tags.ts";
import type { DirectMessage, MessageLink, Tweet } from "./archive-records.ts";
import { readArchiveTime } from "./archive-time.ts";
import { listLinkTargets, type ShortLink } from "./link-targets.ts";
import { extractMediaEntities, flagsOf, type MediaAttachment } from "./media-entities.ts";

/** Whose archive it is. */
export interface XArchiveOwner {
  readonly accountId?: string | undefined;
  readonly username?: string | undefined;
  readonly displayName?: string | undefined;
}

/** What the archive doesn't date has the time of its block: that of the import would change it each time. */
export const UNKNOWN_TIME = new Date(0).toISOString();

export function extractTweetEntity(
  tweet: Tweet,
  attachments: readonly MediaAttachment[] = [],
  owner?: XArchiveOwner,
) {
  const hasMedia = attachments.length > 0;
  const components = extractMediaEntities(attachments, "inline_media");
  const isReply = Boolean(tweet.in_reply_to_status_id_str);
  return {
    entity: {
      type: EntityType.Post,
      subtype: DatasourceSubtypes.Twitter.post,
      properties: mapTweetProperties(tweet, hasMedia, detectPostVariant(tweet, hasMedia), owner),
    },
    ...(hasMedia && { component_entities: components }),
    shape: TimelineShapes.entry.post(isReply ? [PostVariants.REPLY] : undefined),
    propertyFlags: flagsOf(components, Boolean(tweet.entities?.urls?.length)),
  };
}

function detectPostVariant(tweet: Tweet, hasMedia: boolean): PostVariant {
  // Few archives name the post itself.
  if (tweet.retweeted_status_id_str || tweet.full_text.startsWith("RT @")) return PostVariants.REPOST;
  if (tweet.quoted_status_id_str) return PostVariants.QUOTE;
  if (tweet.in_reply_to_status_id_str) return PostVariants.REPLY;
  return hasMedia ? PostVariants.MEDIA : PostVariants.TEXT;
}

export function mapTweetProperties(
  tweet: Tweet,
  hasMedia: boolean,
  variant: PostVariant,
  owner: XArchiveOwner = {},
) {
  const { hashtags, user_mentions, urls } = tweet.entities ?? {};
  return {
    author: owner.accountId ?? tweet.id_str,
    author_handle: owner.username,
    author_name: owner.displayName,
    timestamp: readArchiveTime(tweet.created_at)?.toISOString() ?? UNKNOWN_TIME,
    reply_to: tweet.in_reply_to_status_id_str ?? undefined,
    quote_of: tweet.quoted_status_id_str ?? undefined,
    repost_of: tweet.retweeted_status_id_str ?? undefined,
    has_media: hasMedia,
    hashtags: unlessEmpty(normalizeHashtags((hashtags ?? []).map(({ text }) => text ?? ""))),
    mentions: unlessEmpty(normalizeMentions((user_mentions ?? []).map((user) => user.screen_name ?? ""))),
    urls: unlessEmpty(listLinkTargets(tweet.full_text, urls ?? [])),
    engagement: { likes: tweet.favorite_count, retweets: tweet.retweet_count },
    is_thread: false,
    platform: "twitter",
    variant,
  };
}

const unlessEmpty = (texts: readonly string[]) => (texts.length > 0 ? texts : undefined);

export function extractDMEntity(
  message: DirectMessage,
  attachments: readonly MediaAttachment[],
  isGroup: boolean,
  owner?: XArchiveOwner,
) {
  const hasMedia = attachments.length > 0;
  const components = extractMediaEntities(attachments, "media_attachment");
  const variant = detectMessageVariant(hasMedia, message.text);
  const { direct, group } = ChatShapes.turn.message;
  return {
    entity: {
      type: EntityType.Message,
      subtype: isGroup ? "group" : "direct",
      variant,
      properties: mapDMProperties(message, hasMedia, variant, owner),
    },
    ...(hasMedia && { component_entities: components }),
    shape: isGroup ? group() : direct(),
    propertyFlags: flagsOf(components, false),
  };
}

function detectMessageVariant(hasMedia: boolean, text: string): MessageVariant {
  if (!hasMedia) return MessageVariants.TEXT;
  return text.trim() === "" ? MessageVariants.MEDIA : MessageVariants.TEXT_AND_MEDIA;
}

export const mapDMProperties = (
  message: DirectMessage,
  hasMedia: boolean,
  variant: MessageVariant,
  owner: XArchiveOwner = {},
) => ({
  sender: message.senderId,
  channel: message.recipientId,
  timestamp: readArchiveTime(message.createdAt)?.toISOString() ?? UNKNOWN_TIME,
  urls: unlessEmpty(listLinkTargets(message.text, (message.urls ?? []).map(toShortLink))),
  has_media: hasMedia,
  is_from_me: (message.senderId && message.senderId === owner.accountId) || undefined,
  platform: "twitter",
  variant,
});

const toShortLink = ({ url, expanded }: MessageLink): ShortLink => ({ url, expanded_url: expanded });

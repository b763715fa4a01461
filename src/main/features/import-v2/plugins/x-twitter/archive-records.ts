import { z } from "zod";
import { isRecord } from "../../../../../../shared/values.ts";

// A field that isn't what it should be counts as missing: one odd value must not cost the whole record.
const text = z.string().nullish().catch(null);
const list = z.array(z.unknown()).nullish().catch(null);
const count = z.union([z.string(), z.number()]).nullish().catch(null);
const listOf = <Fields extends z.ZodRawShape>(fields: Fields) =>
  z.array(z.object(fields)).nullish().catch(null);

const media = listOf({
  type: text,
  url: text,
  expanded_url: text,
  media_url_https: text,
  video_info: z
    .object({ variants: listOf({ url: text }) })
    .nullish()
    .catch(null),
});

const TweetSchema = z.object({
  id_str: text,
  created_at: text,
  full_text: z.string().catch(""),
  in_reply_to_status_id_str: text,
  in_reply_to_user_id_str: text,
  quoted_status_id_str: text,
  retweeted_status_id_str: text,
  retweeted: z.boolean().nullish().catch(null),
  /** Text in most archives. */
  favorite_count: count,
  retweet_count: count,
  entities: z
    .object({
      hashtags: listOf({ text }),
      user_mentions: listOf({ screen_name: text }),
      urls: listOf({ expanded_url: text, url: text }),
      media,
    })
    .nullish()
    .catch(null),
  extended_entities: z.object({ media }).nullish().catch(null),
  lang: text,
  display_text_range: z.unknown().optional(),
  /** A link to the program that it was posted with. */
  source: text,
});

const DirectMessageSchema = z.object({
  id: text,
  senderId: text,
  /** Messages in groups have none. */
  recipientId: text,
  text: z.string().catch(""),
  createdAt: text,
  mediaUrls: list,
  urls: listOf({ url: text, expanded: text }),
  reactions: list,
});

/** The text of a long post. */
const LongTextSchema = z.object({
  createdAt: text,
  core: z.object({
    text: z.string().nonempty(),
    urls: listOf({ shortUrl: text, expandedUrl: text }),
    hashtags: listOf({ text }),
    mentions: listOf({ screenName: text }),
  }),
});

const event = z.unknown().optional();
const ConversationSchema = z.object({
  conversationId: z.string().nonempty(),
  messages: z
    .array(
      z
        .object({
          messageCreate: DirectMessageSchema.nullish().catch(null),
          joinConversation: event,
          participantsJoin: event,
          participantsLeave: event,
          conversationNameUpdate: event,
        })
        .catch({}),
    )
    .nullish()
    .transform((messages) => messages ?? []),
});

export type Tweet = z.infer<typeof TweetSchema>;
export type LongText = z.infer<typeof LongTextSchema>;
export type DirectMessage = z.infer<typeof DirectMessageSchema>;
export type MessageLink = NonNullable<DirectMessage["urls"]>[number];
export type Conversation = z.infer<typeof ConversationSchema>;

/** Nothing for what is no post. Older archives have the posts themselves in their list. */
export const readTweet = (item: unknown): Tweet | undefined =>
  isRecord(item) ? TweetSchema.safeParse("id_str" in item ? item : item.tweet).data : undefined;

export const readLongText = (item: unknown): LongText | undefined =>
  isRecord(item) ? LongTextSchema.safeParse(item.noteTweet).data : undefined;

export const readConversation = (item: unknown): Conversation | undefined =>
  isRecord(item)
    ? ConversationSchema.safeParse("conversationId" in item ? item : item.dmConversation).data
    : undefined;

export const AccountSchema = z.object({
  account: z.object({ accountId: text, username: text, createdAt: text }),
});

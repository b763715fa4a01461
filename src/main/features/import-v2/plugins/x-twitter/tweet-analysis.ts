/*
 * Counts the posts of an archive while keeping only numbers, tallies and the ids that threads
 * need. Each post goes once through `collect`, in the order of the archive, because `SelfThreads`
 * lets the first of several answers go on with a thread. The summaries are to be taken after the
 * last post. Public fields are read by the caller directly, and the rest comes out through the
 * `summarize` methods. The functions below the class that build statistics from lists also serve
 * merging.
 */
import { computeDistributionStats } from "../../shared/distribution-stats.ts";
import { TimeSpan } from "../../shared/time-span.ts";
import { countUp, type Tally } from "../ai-conversations/tally.ts";
import type { Tweet } from "./archive-records.ts";
import { twitterDateToIso } from "./archive-time.ts";
import { buildFavoriteCountBuckets, buildTextLengthBuckets } from "./buckets.ts";
import { SelfThreads } from "./self-threads.ts";
import type { XTwitterAnalysis } from "./source-analysis.ts";

type TweetType = "retweet" | "quote" | "reply" | "original";

/** Counts what the posts of an archive are, one by one. */
export class TweetAnalysis {
  count = 0;
  /**
   * Unlike for messages, a date that is there but can't be read counts as well.
   */
  missingTimestampCount = 0;
  emptyTextCount = 0;
  invalidEngagementCount = 0;
  readonly span = new TimeSpan();
  readonly byYear: Tally = {};
  readonly byMonth: Tally = {};
  readonly byClient: Tally = {};
  readonly mediaEntityTypes: Tally = {};
  /**
   * While it is undefined, no post counts as a reply to oneself, and so no threads are found.
   */
  readonly #ownerId: string | undefined;
  readonly #threads = new SelfThreads();
  readonly #byType: Tally = {};
  readonly #textLengths: number[] = [];
  readonly #languages: Tally = {};
  #withDisplayTextRange = 0;
  readonly #favoriteCounts: number[] = [];
  readonly #retweetCounts: number[] = [];
  readonly #entities: XTwitterAnalysis["entities"] = {
    tweetsWithHashtags: 0,
    tweetsWithMentions: 0,
    tweetsWithUrls: 0,
    tweetsWithMedia: 0,
    totalHashtagUses: 0,
    totalMentionUses: 0,
    totalUrlCount: 0,
    totalMediaEntityCount: 0,
    hashtagFrequency: {},
    tweetsWithMultipleMedia: 0,
    maxMediaPerTweet: 0,
  };

  constructor(ownerId: string | undefined) {
    this.#ownerId = ownerId;
  }

  /**
   * Nothing here notices repeats: a post handed over twice counts twice.
   */
  collect(tweet: Tweet): void {
    this.count += 1;
    this.#collectTime(tweet);
    countUp(this.#byType, typeOf(tweet));
    this.#collectThread(tweet);
    this.#collectText(tweet);
    this.#collectEntities(tweet);
    this.#collectEngagement(tweet);
  }

  #collectTime({ created_at }: Tweet): void {
    const time = twitterDateToIso(created_at);
    if (!time) {
      this.missingTimestampCount += 1;
      return;
    }
    this.span.add(time);
    // Year and month are cut from the ISO text: "2022-09-10T01:52:13.000Z" counts for "2022" and
    // "2022-09".
    countUp(this.byYear, time.slice(0, 4));
    countUp(this.byMonth, time.slice(0, 7));
  }

  #collectThread(tweet: Tweet): void {
    const { id_str, in_reply_to_status_id_str: answers, in_reply_to_user_id_str: answered } = tweet;
    // Goes by the user who was answered, not by the post. The check for undefined matters: without
    // it, an unknown owner would match each post that answers nobody.
    const isSelfReply = this.#ownerId !== undefined && answered === this.#ownerId;
    // A reply that doesn't name the answered post can't be linked to it, and is added like any
    // other post.
    this.#threads.add(id_str ?? "", isSelfReply && answers ? answers : undefined);
  }

  #collectText({ full_text, lang, display_text_range, source }: Tweet): void {
    // Length is in UTF-16 units, so many an emoji counts as 2.
    this.#textLengths.push(full_text.length);
    if (full_text === "") this.emptyTextCount += 1;
    countUp(this.#languages, lang);
    if (display_text_range != null) this.#withDisplayTextRange += 1;
    // The source comes as an HTML link. Without its tags, only the name of the program is left as
    // the key.
    countUp(this.byClient, source?.replace(/<[^>]*>/g, "").trim());
  }

  #collectEntities({ entities, extended_entities }: Tweet): void {
    const found = this.#entities;
    const hashtags = entities?.hashtags ?? [];
    if (hashtags.length > 0) found.tweetsWithHashtags += 1;
    found.totalHashtagUses += hashtags.length;
    // Lower case makes "Cats" and "cats" one hashtag. The total above still counts both uses.
    for (const { text } of hashtags) countUp(found.hashtagFrequency, text?.toLowerCase());

    const mentionCount = entities?.user_mentions?.length ?? 0;
    if (mentionCount > 0) found.tweetsWithMentions += 1;
    found.totalMentionUses += mentionCount;

    const urlCount = entities?.urls?.length ?? 0;
    if (urlCount > 0) found.tweetsWithUrls += 1;
    found.totalUrlCount += urlCount;

    // The extended list goes first because `entities.media` may name only the first of several
    // pictures. The two are never added, which would count pictures twice.
    const mediaCount = (extended_entities?.media ?? entities?.media)?.length ?? 0;
    if (mediaCount > 0) found.tweetsWithMedia += 1;
    // A post with 3 pictures adds 1 here, 1 to `tweetsWithMedia` and 3 to the total.
    if (mediaCount > 1) found.tweetsWithMultipleMedia += 1;
    found.totalMediaEntityCount += mediaCount;
    found.maxMediaPerTweet = Math.max(found.maxMediaPerTweet, mediaCount);
    for (const { type } of extended_entities?.media ?? []) countUp(this.mediaEntityTypes, type || "unknown");
  }

  #collectEngagement({ favorite_count, retweet_count }: Tweet): void {
    // Both lists get an entry for each post, even if its counts can't be read, so the same index
    // means the same post in both.
    this.#favoriteCounts.push(safeParseInt(favorite_count));
    this.#retweetCounts.push(safeParseInt(retweet_count));
    if (!isNumber(favorite_count) || !isNumber(retweet_count)) this.invalidEngagementCount += 1;
  }

  summarizeTypes(): XTwitterAnalysis["tweetTypes"] {
    const byType = this.#byType;
    // Measured once and kept, since it walks through all posts again and the count below must
    // match the list.
    const perThreadTweetCounts = this.#threads.measure();
    return {
      replyCount: byType.reply ?? 0,
      retweetCount: byType.retweet ?? 0,
      quoteTweetCount: byType.quote ?? 0,
      originalCount: byType.original ?? 0,
      selfReplyCount: this.#threads.selfReplyCount,
      byType,
      perThreadTweetCounts,
      threadCount: perThreadTweetCounts.length,
    };
  }

  summarizeContent(): XTwitterAnalysis["contentStructure"] {
    return {
      ...summarizeTextLengths(this.#textLengths),
      languageDistribution: this.#languages,
      withDisplayTextRange: this.#withDisplayTextRange,
    };
  }

  /**
   * Hands out the running counts themselves, not a copy: later calls of `collect` would still
   * change them.
   */
  summarizeEntities(): XTwitterAnalysis["entities"] {
    return this.#entities;
  }

  summarizeEngagement() {
    // Calls the function of the module, not this method, which could only be reached through
    // `this`.
    return summarizeEngagement(this.#favoriteCounts, this.#retweetCounts);
  }
}

/**
 * Keeps the given list in the result, so that a later merge can join it with others and work out
 * the statistics again.
 */
export const summarizeTextLengths = (perTweetTextLengths: number[]) => ({
  textLengthStats: computeDistributionStats(perTweetTextLengths),
  perTweetTextLengths,
  textLengthBuckets: buildTextLengthBuckets(perTweetTextLengths),
});

export const summarizeEngagement = (perTweetFavoriteCounts: number[], perTweetRetweetCounts: number[]) => ({
  favoriteCountStats: computeDistributionStats(perTweetFavoriteCounts),
  perTweetFavoriteCounts,
  favoriteCountBuckets: buildFavoriteCountBuckets(perTweetFavoriteCounts),
  retweetCountStats: computeDistributionStats(perTweetRetweetCounts),
  perTweetRetweetCounts,
});

/**
 * The order decides where several marks apply: a reply that also quotes a post is a "quote", and a
 * text that begins with "RT @" is a "retweet" whatever else is set.
 */
function typeOf(tweet: Tweet): TweetType {
  if (tweet.full_text.startsWith("RT @")) return "retweet";
  if (tweet.quoted_status_id_str) return "quote";
  return tweet.in_reply_to_status_id_str ? "reply" : "original";
}

type Count = Tweet["favorite_count"];

/**
 * A text need only begin with a whole number: "12" and "12 likes" both pass. An empty or absent
 * count doesn't, and so marks its post as invalid, while `safeParseInt` lists it as 0.
 */
const isNumber = (count: Count): boolean =>
  typeof count === "number" || !Number.isNaN(Number.parseInt(count ?? "", 10));

/** What can't be read counts as none. */
const safeParseInt = (count: Count): number => Number.parseInt(String(count), 10) || 0;

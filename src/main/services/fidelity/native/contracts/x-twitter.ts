import type { NativeCaveat } from "../../../../../../shared/fidelity/native-evaluation.ts";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { type CountRule, countSound, countsOf, firstOf, sumOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

const POSTS = firstOf("totalTweets", "posts.totalCount");

const postsWithout = (faultPath: string): CountRule => ({
  sourcePaths: ["totalTweets", faultPath],
  sourceCount: (analysis) => countSound(POSTS.sourceCount(analysis), countsOf(analysis)(faultPath)),
});

const DATED_POSTS = postsWithout("dataQuality.missingTimestampCount");
const POSTS_WITH_ENGAGEMENT = postsWithout("dataQuality.invalidEngagementCount");

export const X_TWITTER_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("x-twitter"),
  summary: "Compares the posts and messages of an archive with those in the vault.",
  sourceInventoryUnavailableCode: "X_TWITTER_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The X/Twitter evaluator needs source counts for posts, DMs, relationships, media, social entities, dates, and engagement metadata.",
  categories: [
    category("posts", "Posts", "tweets", POSTS, "posts"),
    category(
      "directMessages",
      "Direct Messages",
      "messages to one or several people",
      sumOf("totalDMMessages", "totalGroupMessages"),
      "messages",
    ),
    category("replies", "Replies", "answers", firstOf("tweetTypes.replyCount"), "replies"),
    category("retweets", "Retweets", "retweets", firstOf("tweetTypes.retweetCount"), "reposts"),
    category("quotes", "Quote Tweets", "quotes", firstOf("tweetTypes.quoteTweetCount"), "quotes"),
    category(
      "media",
      "Media",
      "media files and references to them",
      // An archive lacks the pictures of others. Only what is there can be imported.
      firstOf("media.totalMediaFiles", "entities.totalMediaEntityCount"),
      "resourceLike",
    ),
    category("hashtags", "Hashtags", "hashtags", firstOf("entities.totalHashtagUses"), "hashtags"),
    category("mentions", "Mentions", "mentions", firstOf("entities.totalMentionUses"), "mentions"),
    category("dates", "Post Dates", "times of tweets", DATED_POSTS, "postDates"),
    category(
      "engagement",
      "Engagement Metadata",
      "counts of favourites and retweets",
      POSTS_WITH_ENGAGEMENT,
      "engagementItems",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return [
      ...warnOf("X_TWITTER_TIMESTAMP_WARNINGS", "Some X/Twitter records were missing source timestamps.", {
        missingTimestamps: count("dataQuality.missingTimestampCount"),
        dmMissingTimestamps: count("dataQuality.dmMissingTimestampCount"),
      }),
      ...warnOf(
        "X_TWITTER_ENGAGEMENT_WARNINGS",
        "Some X/Twitter engagement values were invalid in the source archive.",
        { invalidEngagement: count("dataQuality.invalidEngagementCount") },
      ),
      ...warnOf(
        "X_TWITTER_DELETED_TWEET_RECORDS",
        "The archive contains deleted tweet records or deleted tweet headers.",
        {
          deletedTweets: count("dataQuality.deletedTweetCount"),
          deletedHeaders: count("dataQuality.deletedTweetHeaderCount"),
        },
        "informational",
      ),
      ...warnOfMissingFiles(analysis),
    ];
  },
});

function warnOfMissingFiles(analysis: PlainRecord): NativeCaveat[] {
  const count = countsOf(analysis);
  const mediaEntities = count("entities.totalMediaEntityCount");
  const mediaFiles = count("media.totalMediaFiles");
  if (mediaEntities <= mediaFiles) return [];
  return warnOf(
    "X_TWITTER_MEDIA_FILES_UNAVAILABLE",
    "The archive referenced more media entities than local media files available to normalize.",
    { mediaEntities, mediaFiles },
  );
}

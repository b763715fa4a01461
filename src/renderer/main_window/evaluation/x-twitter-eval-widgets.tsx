/*
 * Describes an X archive to SourceReport; only posts count as entries, while direct and group
 * messages are facts beside them.
 */
import { SourceReport } from "./source-report.tsx";

/**
 * Names for the keys of `tweetTypes.byType`. A type that is missing here would be shown by its raw
 * key.
 */
const POST_TYPES = { original: "Own posts", reply: "Replies", retweet: "Reposts", quote: "Quotes" };

/** An archive of X. */
export default function XTwitterEvalWidgets() {
  // `total` and `arrived` both leave messages out, so 100 posts and 40 messages are compared as
  // 100 with the Post blocks.
  return (
    <SourceReport
      total="totalTweets"
      arrived="blocksByEntityType.Post"
      span={["temporal.earliestTweet", "temporal.latestTweet"]}
      growth={["Posts", "temporal.tweetsByMonth"]}
      facts={[
        ["Direct messages", "totalDMMessages"],
        ["Messages in groups", "totalGroupMessages"],
        ["Pictures and videos", "media.totalMediaFiles"],
        ["Their size", "media.totalMediaBytes", "bytes"],
        ["Threads", "tweetTypes.threadCount"],
        ["Likes given", "engagement.likedTweetsCount"],
        ["Deleted posts in the archive", "dataQuality.deletedTweetCount"],
        ["Posts without a date", "dataQuality.missingTimestampCount"],
        ["Messages without a date", "dataQuality.dmMissingTimestampCount"],
      ]}
      rankings={[
        ["Kinds of posts", "tweetTypes.byType", { names: POST_TYPES }],
        ["Hashtags", "entities.hashtagFrequency"],
      ]}
    />
  );
}

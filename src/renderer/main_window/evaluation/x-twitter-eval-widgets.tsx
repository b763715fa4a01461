import { SourceReport } from "./source-report.tsx";

const NAMES = {
  original: "Own posts",
  reply: "Replies",
  retweet: "Reposts",
  quote: "Quotes",
};

/** An archive of X. */
export default function XTwitterEvalWidgets() {
  return (
    <SourceReport
      total="totalTweets"
      arriveAs="Post"
      flaws={[
        ["dataQuality.missingTimestampCount", "post has no date", "posts have no date"],
        ["dataQuality.dmMissingTimestampCount", "direct message has no date", "direct messages have no date"],
      ]}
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
      ]}
      rankings={[
        ["Kinds of posts", "tweetTypes.byType"],
        ["Hashtags", "entities.hashtagFrequency"],
      ]}
      names={NAMES}
    />
  );
}

import { extractExtension } from "../../shared/vocabulary/extract-extension.ts";
import type { MediaSource } from "./archive-media.ts";
import type { Conversation, Tweet } from "./archive-records.ts";
import { MessageAnalysis } from "./message-analysis.ts";
import type { AnalyzedMetadata, FileTally, XTwitterAnalysis } from "./source-analysis.ts";
import { TweetAnalysis } from "./tweet-analysis.ts";

type Items<Item> = AsyncIterable<Item> | Iterable<Item>;

const MEDIA_FOLDER_LABELS: Readonly<Record<MediaSource, string>> = {
  tweet: "tweets_media",
  dm: "direct_messages_media",
  "dm-group": "direct_messages_group_media",
};

/** Counts what an archive holds, as it has it: also what it has twice. */
export async function analyzeXTwitterExport(
  tweets: Items<Tweet>,
  directMessages: Items<Conversation>,
  groupMessages: Items<Conversation>,
  metadata: AnalyzedMetadata,
): Promise<XTwitterAnalysis> {
  const posts = new TweetAnalysis(metadata.accountId);
  for await (const tweet of tweets) posts.collect(tweet);
  const messages = new MessageAnalysis(metadata.accountId);
  for await (const conversation of directMessages) messages.collectDirect(conversation);
  for await (const conversation of groupMessages) messages.collectGroup(conversation);
  const conversations = messages.summarize();
  const { totalDMMessages, totalGroupMessages, dmConversationCount, groupConversationCount } = conversations;
  return {
    version: 1,
    totalTweets: posts.count,
    totalDMMessages,
    totalGroupMessages,
    export: {
      accountId: metadata.accountId,
      accountCreatedAt: metadata.accountCreatedAt,
      username: metadata.username,
      hasManifest: metadata.hasManifest,
      manifestDataTypeCount: metadata.manifestDataTypeCount,
      totalDataFileSizeBytes: metadata.totalDataFileSizeBytes,
      hasDMs: dmConversationCount > 0,
      hasGroupDMs: groupConversationCount > 0,
    },
    temporal: {
      earliestTweet: posts.span.earliest,
      latestTweet: posts.span.latest,
      earliestDM: messages.span.earliest,
      latestDM: messages.span.latest,
      tweetDateSpanDays: posts.span.days,
      tweetsByYear: posts.byYear,
      tweetsByMonth: posts.byMonth,
      dmMessagesByYear: messages.byYear,
    },
    tweetTypes: posts.summarizeTypes(),
    contentStructure: posts.summarizeContent(),
    entities: posts.summarizeEntities(),
    engagement: {
      ...posts.summarizeEngagement(),
      likedTweetsCount: metadata.likesCount,
      followersCount: metadata.followersCount,
      followingCount: metadata.followingCount,
    },
    clientSources: { byClient: posts.byClient },
    directMessages: conversations,
    media: { ...analyzeMediaFiles(metadata), mediaEntityTypes: posts.mediaEntityTypes },
    archiveStructure: describeStructure(metadata),
    dataQuality: {
      deletedTweetCount: metadata.deletedTweetCount,
      deletedTweetHeaderCount: metadata.deletedTweetHeaderCount,
      missingTimestampCount: posts.missingTimestampCount,
      emptyTextCount: posts.emptyTextCount,
      dmMissingTimestampCount: messages.missingTimestampCount,
      invalidEngagementCount: posts.invalidEngagementCount,
      groupNonMessageEventCount: messages.groupNonMessageEventCount,
      blockedAccountCount: metadata.blockedCount,
      mutedAccountCount: metadata.mutedCount,
    },
  };
}

function analyzeMediaFiles({ mediaFiles }: AnalyzedMetadata) {
  const bySourceDirectory: FileTally = {};
  const byExtension: FileTally = {};
  for (const { originalPath, size, source } of mediaFiles) {
    addFile(bySourceDirectory, MEDIA_FOLDER_LABELS[source], size);
    addFile(byExtension, extractExtension(originalPath) ?? "none", size);
  }
  return {
    totalMediaFiles: mediaFiles.length,
    totalMediaBytes: mediaFiles.reduce((sum, { size }) => sum + size, 0),
    bySourceDirectory,
    byExtension,
  };
}

function addFile(tally: FileTally, key: string, size: number): void {
  const { count, bytes } = (Object.hasOwn(tally, key) && tally[key]) || { count: 0, bytes: 0 };
  tally[key] = { count: count + 1, bytes: bytes + size };
}

const describeStructure = (metadata: AnalyzedMetadata): XTwitterAnalysis["archiveStructure"] => ({
  totalDataFiles: metadata.totalDataFileCount,
  emptyDataFileCount: metadata.emptyDataFileCount,
  mediaDirectoryCount: new Set(metadata.mediaFiles.map(({ source }) => source)).size,
  hasManifest: metadata.hasManifest,
  manifestDataTypeCount: metadata.manifestDataTypeCount,
  dataFileSizes: metadata.dataFileSizes,
  hasCommunityTweets: metadata.communityTweetCount > 0,
  communityTweetCount: metadata.communityTweetCount,
  hasTwitterCircleTweets: metadata.twitterCircleTweetCount > 0,
  twitterCircleTweetCount: metadata.twitterCircleTweetCount,
  connectedApplicationCount: metadata.connectedApplicationCount,
  listsCreatedCount: metadata.listsCreatedCount,
  listMembershipCount: metadata.listMembershipCount,
});

import { expect, it } from "vitest";
import { analyzeXTwitterExport } from "./analyze-archive.ts";
import type { XArchiveMetadata } from "./archive-metadata.ts";
import { readConversation, readTweet } from "./archive-records.ts";
import { mergeXTwitterAnalyses } from "./merge-analyses.ts";
import { rawConversation, rawMessage, rawTweet } from "./testing/sample-archive.ts";

const OWNER = "12";
const METADATA: XArchiveMetadata = {
  accountId: OWNER,
  sourceDirectory: "",
  likesCount: 3,
  followersCount: 5,
  followingCount: 0,
  blockedCount: 2,
  mutedCount: 0,
  deletedTweetCount: 1,
  deletedTweetHeaderCount: 0,
  communityTweetCount: 0,
  twitterCircleTweetCount: 0,
  connectedApplicationCount: 0,
  listsCreatedCount: 0,
  listMembershipCount: 0,
  hasManifest: true,
  manifestDataTypeCount: 4,
  dataFileSizes: { "tweets.js": 10 },
  totalDataFileCount: 1,
  totalDataFileSizeBytes: 10,
  emptyDataFileCount: 1,
};

const answer = (id: string, to: string, fields: object = {}) =>
  rawTweet(id, { in_reply_to_status_id_str: to, in_reply_to_user_id_str: OWNER, ...fields });

const analyze = (
  { tweets = [], direct = [], group = [] }: Partial<Record<"tweets" | "direct" | "group", object[]>>,
  metadata: Partial<XArchiveMetadata> = {},
) =>
  analyzeXTwitterExport(
    tweets.flatMap((item) => readTweet(item) ?? []),
    direct.flatMap((item) => readConversation(item) ?? []),
    group.flatMap((item) => readConversation(item) ?? []),
    { ...METADATA, ...metadata, mediaFiles: [{ originalPath: "/1-a.JPG", size: 7, source: "tweet" }] },
  );

it.each([
  ["follows the first of two answers", ["a", "b>a", "d>a", "c>b"], [3]],
  ["finds a thread whose latest post comes first", ["c>b", "b>a", "a"], [3]],
  ["begins with an answer to a deleted post", ["b>gone", "c>b"], [2]],
  ["has a thread once that the archive has twice", ["b>gone", "c>b", "b>gone", "c>b"], [2]],
  ["has none without answers to oneself", ["a", "b"], []],
])("%s", async (_, posts, lengths) => {
  const tweets = posts.map((post) => {
    const [id, to] = post.split(">");
    return to ? answer(id!, to) : rawTweet(id!);
  });
  const { tweetTypes } = await analyze({ tweets });
  expect(tweetTypes).toMatchObject({ perThreadTweetCounts: lengths, threadCount: lengths.length });
  const withoutOwner = await analyze({ tweets }, { accountId: undefined });
  expect(withoutOwner.tweetTypes).toMatchObject({ selfReplyCount: 0, threadCount: 0 });
});

it("counts posts and messages as the archive has them", async () => {
  const analysis = await analyze({
    tweets: [
      answer("1", "0", { full_text: "RT @bob: Hi", quoted_status_id_str: "5" }),
      rawTweet("2", {
        created_at: "never",
        favorite_count: "n/a",
        quoted_status_id_str: "5",
        entities: { hashtags: [{ text: "Tea" }, { text: "tea" }], media: [{}, {}, {}] },
        extended_entities: { media: [{ type: "photo" }, {}] },
      }),
      rawTweet("3", { created_at: "Mon Sep 12 01:52:13 +0000 2022", full_text: "" }),
    ],
    direct: [
      rawConversation("12-34", rawMessage("5", { mediaUrls: ["x"] })),
      rawConversation("12-34", rawMessage("5", { senderId: "34", createdAt: "" })),
    ],
    group: [rawConversation("9", { joinConversation: {} }, rawMessage("7"))],
  });
  expect(analysis).toMatchObject({
    totalTweets: 3,
    totalDMMessages: 2,
    totalGroupMessages: 1,
    temporal: { tweetDateSpanDays: 2, tweetsByMonth: { "2022-09": 2 }, dmMessagesByYear: { 2020: 2 } },
    tweetTypes: { byType: { retweet: 1, quote: 1, original: 1 }, selfReplyCount: 1 },
    entities: { totalMediaEntityCount: 2, hashtagFrequency: { tea: 2 } },
    engagement: { perTweetFavoriteCounts: [12, 0, 12], likedTweetsCount: 3 },
    directMessages: {
      dmSentByOwner: 1,
      dmReceivedByOwner: 1,
      dmWithMedia: 1,
      uniqueDMParticipants: 2,
      perDMConversationMessageCounts: [1, 1],
      groupEventTypes: { joinConversation: 1, messageCreate: 1 },
    },
    media: { byExtension: { jpg: { count: 1, bytes: 7 } }, mediaEntityTypes: { photo: 1, unknown: 1 } },
    dataQuality: {
      missingTimestampCount: 1,
      emptyTextCount: 1,
      invalidEngagementCount: 1,
      dmMissingTimestampCount: 1,
      groupNonMessageEventCount: 1,
    },
  });
});

it("merges the analyses of two archives", async () => {
  const left = await analyze({ tweets: [rawTweet("1", { favorite_count: "1000" })] }, { hasManifest: false });
  const right = await analyze(
    { tweets: [rawTweet("1", { created_at: "Thu Sep 08 01:52:13 +0000 2022" }), answer("2", "1")] },
    { accountId: OWNER, followersCount: 9 },
  );
  expect(mergeXTwitterAnalyses([left, right])).toMatchObject({
    version: 1,
    totalTweets: 3,
    export: { accountId: OWNER, hasManifest: true, manifestDataTypeCount: 4, totalDataFileSizeBytes: 20 },
    temporal: { tweetDateSpanDays: 2, tweetsByYear: { 2022: 3 } },
    tweetTypes: { perThreadTweetCounts: [2], threadCount: 1 },
    contentStructure: { perTweetTextLengths: [6, 6, 6], textLengthStats: { max: 6 } },
    engagement: { favoriteCountStats: { max: 1000 }, followersCount: 9, likedTweetsCount: 6 },
    media: { totalMediaBytes: 14, byExtension: { jpg: { count: 2, bytes: 14 } } },
    dataQuality: { blockedAccountCount: 2, deletedTweetCount: 2 },
  });
  expect(() => mergeXTwitterAnalyses([])).toThrow("at least one analysis is required");
});

import { createHash } from "node:crypto";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { collect } from "../../framework/testing/collect.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import {
  PICTURE,
  rawConversation,
  rawLongText,
  rawMessage,
  rawTweet,
  writeArchive,
} from "./testing/sample-archive.ts";
import { XTwitterPluginV2 } from "./x-twitter-plugin-v2.ts";

const ACCOUNT = [{ account: { accountId: "12", username: "ann", createdAt: "2006-11-15T13:18:50.000Z" } }];
const OTHER_PICTURE = Buffer.concat([PICTURE, Buffer.from("!")]);

async function importArchive(files: Readonly<Record<string, unknown>>, dataFolder?: string) {
  const folder = tempFolder();
  writeArchive(folder, files, dataFolder);
  const { context, ...told } = await createPluginContext(folder);
  return { ...told, ...(await runPlugin(new XTwitterPluginV2(), folder, context)) };
}

it("makes a feed of posts, and conversations of messages", async () => {
  const { blocks, find, result } = await importArchive({
    "account.js": ACCOUNT,
    "tweets.js": [
      rawTweet("1", { full_text: "Tea &amp; cake" }),
      rawTweet("2", { in_reply_to_status_id_str: "1" }),
    ],
    "direct-messages.js": [
      rawConversation("12-34", rawMessage("5"), rawMessage("6", { createdAt: "2021-01-01T00:00:00.000Z" })),
    ],
    "direct-messages-group.js": [rawConversation("99", { joinConversation: {} }, rawMessage("7"))],
  });
  expect(blocks.map((block) => [block.source_uid, block.container, block.sequence, block.content])).toEqual([
    ["twitter-export-root", null, -1, "Twitter/X Archive"],
    ["twitter-main-feed", "twitter-export-root", 0, "Main Feed"],
    ["1", "twitter-main-feed", 1, "Tea &amp; cake"],
    ["2", "twitter-main-feed", 2, "Post 2"],
    ["twitter-direct-messages-root", "twitter-export-root", 1, "Direct Messages"],
    ["dm-conversation-12-34", "twitter-direct-messages-root", 1, "Conversation with 12, 34"],
    ["dm-message-5", "dm-conversation-12-34", 1, "Message 5"],
    ["dm-message-6", "dm-conversation-12-34", 2, "Message 6"],
    ["twitter-group-conversations-root", "twitter-export-root", 2, "Group Conversations"],
    ["group-conversation-99", "twitter-group-conversations-root", 1, "Group: 1 participants (2 messages)"],
    ["group-message-7", "group-conversation-99", 2, "Message 7"],
  ]);
  expect(find("dm-conversation-12-34")).toMatchObject({
    ctime: Date.UTC(2020, 4, 1, 10),
    mtime: Date.UTC(2021, 0),
  });
  expect(find("2")).toMatchObject({
    ctime: Date.UTC(2022, 8, 10, 1, 52, 13),
    metadata: {
      entity: { type: "Post", properties: { author: "12", author_handle: "ann", reply_to: "1" } },
      shape: ["timeline", "entry", "post", "reply"],
      display_metadata: { hasMedia: false },
    },
  });
  expect(result.metadata).toMatchObject({
    blockCount: 11,
    errorsEncountered: 0,
    hasGroups: true,
    sourceAnalysis: { totalTweets: 2, directMessages: { dmSentByOwner: 2 } },
  });
});

it("numbers posts and messages by their time, and knows who wrote them", async () => {
  const at = (day: number) => ({ created_at: `Sat Sep ${day} 01:52:13 +0000 2022` });
  const sent = (id: string, day: number, senderId: string) =>
    rawMessage(id, { senderId, createdAt: `2020-05-0${day}T10:00:00.000Z` });
  const { blocks, find } = await importArchive({
    "account.js": ACCOUNT,
    "tweets.js": [
      rawTweet("101", at(10)),
      rawTweet("99", at(10)),
      rawTweet("102", at(17)),
      rawTweet("98", at(3)),
    ],
    "direct-messages-group.js": [
      rawConversation(
        "77",
        sent("8", 3, "12"),
        sent("7", 2, "34"),
        { joinConversation: {} },
        sent("6", 1, "56"),
      ),
    ],
  });
  const read = (container: string) =>
    blocks
      .filter((block) => block.container === container)
      .sort((one, other) => one.sequence! - other.sequence!)
      .map(({ source_uid }) => source_uid);
  expect(read("twitter-main-feed")).toEqual(["98", "99", "101", "102"]);
  expect(read("group-conversation-77")).toEqual(["group-message-6", "group-message-7", "group-message-8"]);
  expect(find("group-conversation-77")).toMatchObject({
    content: "Group: 3 participants (4 messages)",
    metadata: { entity: { properties: { participants: ["12", "34", "56"] } } },
  });
  const isOwn = (uid: string) => find(uid)?.metadata?.entity?.properties?.is_from_me;
  expect([isOwn("group-message-8"), isOwn("group-message-7")]).toEqual([true, undefined]);
});

it("reads large files in their parts, and what can't be read costs only itself", async () => {
  const { blocks, unread, warnings } = await importArchive({
    "tweets.js": [rawTweet("1"), {}, rawTweet("1"), rawTweet("2", { created_at: "long ago" })],
    "tweets-part10.js": [rawTweet("4")],
    "tweets-part2.js": [rawTweet("3")],
    "direct-messages.js": [
      rawConversation("a", rawMessage("5"), rawMessage("5"), rawMessage("6", { createdAt: "soon" })),
      rawConversation("b", rawMessage("7")),
      rawConversation("b", rawMessage("7"), rawMessage("8")),
    ],
    "direct-messages-part1.js": "window.YTD.direct_messages.part1 = [{",
  });
  const uids = blocks.filter(({ is_boundary }) => !is_boundary).map(({ source_uid }) => source_uid);
  expect(uids).toEqual(["1", "2", "3", "4", ...["5", "6", "7", "8"].map((id) => `dm-message-${id}`)]);
  expect(blocks.find(({ source_uid }) => source_uid === "2")).toMatchObject({
    ctime: 0,
    metadata: { entity: { properties: { timestamp: "1970-01-01T00:00:00.000Z" } } },
  });
  expect(unread).toEqual([{ uid: "twitter-direct-messages-root" }, { uid: "twitter-main-feed" }]);
  expect(warnings).toMatchObject([
    { message: 'The conversations in "direct-messages-part1.js" could not be read.' },
    { code: "DUPLICATE_CONVERSATIONS", details: { duplicateCount: 1, duplicateConversationIds: ["b"] } },
    { message: "Part of the entry “Main Feed” could not be imported.", leftOut: { entries: 1 } },
  ]);
});

it.each(["data", "."])(
  "reads archives of all years, with what only some people could see, from %s",
  async (dataFolder) => {
    const { tweet } = rawTweet("1");
    const { dmConversation } = rawConversation("12-34", rawMessage("5"));
    const files = {
      "tweet.js": [tweet],
      "tweet-part1.js": [rawTweet("2")],
      "community-tweet.js": [rawTweet("3")],
      "twitter-circle-tweet.js": [rawTweet("4")],
      "direct-message.js": [dmConversation],
      "direct-message-group.js": [rawConversation("99", rawMessage("6"))],
      "tweet_media/1-a.png": PICTURE,
      "community_tweet_media/3-a.png": PICTURE,
      "twitter_circle_tweet_media/4-a.png": PICTURE,
      "direct_message_media/5-a.png": PICTURE,
      "direct_message_group_media/6-a.png": PICTURE,
    };
    const { blocks, find } = await importArchive(files, dataFolder);
    const uids = blocks.filter(({ is_boundary }) => !is_boundary).map(({ source_uid }) => source_uid);
    expect(uids).toEqual(["1", "2", "3", "4", "dm-message-5", "group-message-6"]);
    const withPictures = uids.filter((uid) => find(uid)?.metadata?.component_entities);
    expect(withPictures).toEqual(["1", "3", "4", "dm-message-5", "group-message-6"]);
  },
);

it("knows which media belong to which post", async () => {
  const { find, result } = await importArchive({
    "tweets.js": [rawTweet("1"), rawTweet("2")],
    "direct-messages-group.js": [rawConversation("99", rawMessage("5", { text: "" }))],
    "tweets_media/1-a.jpg": PICTURE,
    "tweets_media/1-b.PNG": OTHER_PICTURE,
    "tweets_media/2-c.png": PICTURE,
    "tweets_media/2-a.b.png": PICTURE,
    "tweets_media/3-gone.mp4": "a film",
    "direct_messages_group_media/5-d.png": OTHER_PICTURE,
  });
  const [sha256, otherSha256] = [PICTURE, OTHER_PICTURE].map((bytes) =>
    createHash("sha256").update(bytes).digest("hex"),
  );
  expect(find("1")?.metadata).toMatchObject({
    propertyFlags: { hasImage: true, hasVideo: false },
    component_entities: [
      {
        component_id: "comp_image_000",
        entity_properties: {
          resource_uri: `res://${sha256}.png`,
          mime_type: "image/png",
          filename: "1-a.jpg",
        },
      },
      { component_id: "comp_image_001", entity_properties: { sha256: otherSha256 } },
    ],
    display_metadata: { hasMedia: true, resourceRefs: [sha256, otherSha256] },
  });
  expect(find("twitter-group-conversations-root")?.sequence).toBe(1);
  const references = await collect(result.resources!.stream());
  expect(references.map(({ referencedBy }) => referencedBy)).toEqual([
    "2",
    "group-message-5",
    "2",
    "twitter_tweet_3_gone",
    "group-message-5",
  ]);
});

it("shows pictures and films as their post has them, and others behind them", async () => {
  const media = [
    { media_url_https: "https://pbs.example/media/Fz1.png" },
    {
      media_url_https: "https://pbs.example/thumb/still.jpg",
      video_info: { variants: [{}, { url: "https://video.example/720x1280/Film.mp4?tag=12" }] },
    },
    { media_url_https: "https://pbs.example/media/F01.png" },
  ];
  const { find } = await importArchive({
    "tweets.js": [rawTweet("1", { extended_entities: { media } })],
    "tweets_media/1-A.png": PICTURE,
    "tweets_media/1-F01.png": PICTURE,
    "tweets_media/1-Film.mp4": "a film",
    "tweets_media/1-Fz1.png": PICTURE,
  });
  const names = ["1-Fz1.png", "1-Film.mp4", "1-F01.png", "1-A.png"];
  expect(find("1")?.metadata?.component_entities).toMatchObject(
    names.map((filename) => ({ entity_properties: { filename } })),
  );
});

const START = "R&D and <more> words. ".repeat(12);
const escaped = (text: string) =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

it.each([
  ["its beginning", escaped(START).trimEnd(), START],
  ["a link behind the cut", `${escaped(START)}an… https://t.co/self`, START],
  ["the people who are answered, and another short link", `@bob @cy https://t.co/1 ${escaped(START)}`, START],
  ["an escaped text", escaped(START), escaped(START)],
])("finds the whole text of a long post by %s", async (_, beginning, start) => {
  const whole = `${start}and the end: https://t.co/2 #Late @dee`;
  const { find } = await importArchive({
    "tweets.js": [
      rawTweet("1", { full_text: "R&amp;D" }),
      rawTweet("2", { full_text: beginning, entities: { user_mentions: [{ screen_name: "bob" }] } }),
      rawTweet("3", { full_text: beginning, created_at: "Sat Sep 10 01:52:16 +0000 2022" }),
    ],
    "note-tweet.js": [rawLongText("Another one")],
    "note-tweet-part1.js": [
      {},
      rawLongText(whole, {
        urls: [{ shortUrl: "https://t.co/2", expandedUrl: "https://a.example" }],
        hashtags: [{ text: "Late" }],
        mentions: [{ screenName: "dee" }],
      }),
    ],
  });
  expect(find("2")).toMatchObject({
    content: `${escaped(START)}and the end: https://t.co/2 #Late @dee`,
    metadata: {
      entity: { properties: { urls: ["https://a.example"], hashtags: ["late"], mentions: ["bob", "dee"] } },
    },
  });
  expect(["1", "3"].map((uid) => find(uid)?.content)).toEqual(["R&amp;D", beginning]);
});

it("lists the targets of links in the order of the text", async () => {
  const link = (name: string, target: string | null) => ({
    url: `https://t.co/${name}`,
    expanded_url: target,
  });
  const text = "https://t.co/picture https://t.co/b http://old.example https://t.co/a https://t.co/film";
  const urls = [
    { url: "http://old.example" },
    link("a", "https://a.example"),
    link("b", "https://b.example"),
  ];
  const { find } = await importArchive({
    "tweets.js": [
      rawTweet("1", {
        full_text: text,
        entities: { urls, media: [link("film", "https://x.example/video/1")] },
      }),
    ],
    "direct-messages.js": [
      rawConversation(
        "12-34",
        rawMessage("5", {
          text: "https://t.co/a",
          urls: [{ url: "https://t.co/a", expanded: "https://a.example" }],
        }),
        rawMessage("6"),
      ),
    ],
  });
  const targetsOf = (uid: string) => find(uid)?.metadata?.entity?.properties?.urls;
  expect(targetsOf("1")).toEqual([
    "https://t.co/picture",
    "https://b.example",
    "https://a.example",
    "https://t.co/film",
    "http://old.example",
  ]);
  expect(find("1")?.metadata?.original?.media_link).toEqual(link("film", "https://x.example/video/1"));
  expect(targetsOf("dm-message-5")).toEqual(["https://a.example"]);
  expect(targetsOf("dm-message-6")).toBeUndefined();
});

it.each([
  [{ "like.js": [] }, "Required file tweets.js not found in data folder"],
  [{ "tweets.js": "window.YTD.tweets.part0 = {}" }, "Invalid Twitter export format: Missing JSON array"],
  [{ "tweets.js": "window.YTD.tweets.part0 = [{}, {" }, "The file breaks off in post 2."],
])("refuses an archive without readable posts", async (files, message) => {
  await expect(importArchive(files)).rejects.toThrow(message);
});

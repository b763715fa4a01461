/*
 * Builds raw records in the shape of an archive's data files and writes them to a folder for
 * tests. The builders fill in plain defaults that a test can replace through `fields`;
 * `writeArchive` then wraps lists of such records in a script.
 */
import { writeFiles } from "../../../framework/testing/write-files.ts";

/**
 * "latin1" makes one byte of each character. In UTF-8 the first would become two and spoil the PNG
 * signature. No real image follows it.
 */
export const PICTURE = Buffer.from("\x89PNG\r\n\x1a\n and more", "latin1");

/**
 * The counts are texts, not numbers. `fields` comes last and replaces whole values: giving
 * `entities` with only `urls` drops the empty `hashtags` and `user_mentions`.
 */
export const rawTweet = (id: string, fields: object = {}) => ({
  tweet: {
    id_str: id,
    full_text: `Post ${id}`,
    created_at: "Sat Sep 10 01:52:13 +0000 2022",
    favorite_count: "12",
    retweet_count: "0",
    entities: { hashtags: [], user_mentions: [], urls: [] },
    ...fields,
  },
});

/** What the post of `rawTweet` says in full. */
export const rawLongText = (text: string, fields: object = {}) => ({
  noteTweet: {
    noteTweetId: "900",
    createdAt: "2022-09-10T01:52:13.000Z",
    core: { text, urls: [], hashtags: [], mentions: [], cashtags: [], styletags: [], ...fields },
  },
});

/**
 * Goes from "12" to "34", so an owner "12" has sent it.
 */
export const rawMessage = (id: string, fields: object = {}) => ({
  messageCreate: {
    id,
    senderId: "12",
    recipientId: "34",
    text: `Message ${id}`,
    createdAt: "2020-05-01T10:00:00.000Z",
    mediaUrls: [],
    urls: [],
    reactions: [],
    ...fields,
  },
});

export const rawConversation = (conversationId: string, ...messages: readonly object[]) => ({
  dmConversation: { conversationId, messages },
});

/** Writes data files as X hands them out. What is neither text nor bytes becomes the list of a script. */
export function writeArchive(
  folder: string,
  files: Readonly<Record<string, unknown>>,
  dataFolder = "data",
): void {
  const written = Object.entries(files).map(([name, content]) => {
    const isPlain = typeof content === "string" || content instanceof Uint8Array;
    // An empty list becomes `window.YTD.any.part0 = []`. Texts stay as given, which lets a test
    // write a file that can't be parsed.
    return [`${dataFolder}/${name}`, isPlain ? content : `window.YTD.any.part0 = ${JSON.stringify(content)}`];
  });
  writeFiles(folder, Object.fromEntries(written));
}

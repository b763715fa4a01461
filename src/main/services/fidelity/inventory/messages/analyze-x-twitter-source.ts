import { randomInt } from "node:crypto";
import { existsSync, readdirSync, statSync } from "node:fs";
import { basename, extname, join } from "node:path";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { selectParts } from "../../../../features/import-v2/plugins/x-twitter/archive-list.ts";
import { POST_MEDIA_FOLDERS } from "../../../../features/import-v2/plugins/x-twitter/archive-media.ts";
import { readTweet } from "../../../../features/import-v2/plugins/x-twitter/archive-records.ts";
import {
  DIRECT_CONVERSATIONS,
  GROUP_CONVERSATIONS,
} from "../../../../features/import-v2/plugins/x-twitter/conversation-list.ts";
import { LongPosts } from "../../../../features/import-v2/plugins/x-twitter/long-posts.ts";
import {
  DATA_FOLDERS,
  MAIN_POST_FILES,
  POST_FILES,
} from "../../../../features/import-v2/plugins/x-twitter/tweet-list.ts";
import { mimeTypeOfExtension } from "../../../../features/import-v2/shared/known-file-types.ts";
import { buildInventory } from "../build-inventory.ts";
import { sumCounts } from "../count-elements.ts";
import { FramedDigest } from "../digest-source.ts";
import { MAX_EAGER_BYTES, refuseAboveLimit } from "../eager-limit.ts";
import { sumFileSizes } from "../list-source-files.ts";
import { readSourceText } from "../read-source-text.ts";
import type { SourceInventory, SourceRecord } from "../source-inventory.ts";
import { type FormatDetection, stampVersion } from "../version-stamp.ts";

export const X_TWITTER_MAX_EAGER_BYTES = MAX_EAGER_BYTES;

const LONG_POST_FILES = ["note-tweet.js"];
const GROUP_MESSAGE_FILES = [...GROUP_CONVERSATIONS.fileNames, "group-direct-messages.js"];

const ASSIGNMENT = /^\s*[\w.]+\s*=\s*/;
/** "Sat Sep 10 01:52:13 +0000 2022" */
const TWEET_TIME = /^[A-Z][a-z]{2} [A-Z][a-z]{2} \d{1,2} \d\d:\d\d:\d\d [+-]\d{4} \d{4}$/;
const TITLE_CHARS = 80;

/** Reads the posts and conversations of an archive. */
export async function analyzeXTwitterSource(
  sourcePath: string,
  versionInput: unknown,
): Promise<SourceInventory> {
  const dataFolder = DATA_FOLDERS.map((name) => join(sourcePath, name)).find((folder) =>
    MAIN_POST_FILES.some((name) => existsSync(join(folder, name))),
  );
  if (!dataFolder) {
    throw new Error(
      `x-twitter-analyzer: required file not found: data/${MAIN_POST_FILES[0]} in ${sourcePath}`,
    );
  }
  const read = [POST_FILES, LONG_POST_FILES, DIRECT_CONVERSATIONS.fileNames, GROUP_MESSAGE_FILES].flat();
  const paths = selectParts(readdirSync(dataFolder), read)
    .sort()
    .map((name) => join(dataFolder, name));
  const dataSize = sumFileSizes(paths);
  refuseAboveLimit("x-twitter JS data", dataSize, X_TWITTER_MAX_EAGER_BYTES);
  const digest = new FramedDigest();
  const files = new Map<string, PlainRecord[]>();
  for (const path of paths) {
    const text = readSourceText(path);
    digest.add(basename(path), text);
    files.set(basename(path), parseDataFile(text));
  }
  const itemsOf = (fileNames: readonly string[]) =>
    selectParts([...files.keys()], fileNames).flatMap((name) => files.get(name) ?? []);
  const longPosts = new LongPosts();
  for (const item of itemsOf(LONG_POST_FILES)) longPosts.add(item);
  const tweets = itemsOf(POST_FILES).flatMap((item) => {
    const tweet = readTweet(item);
    return tweet ? [buildTweetRecord(longPosts.complete(tweet))] : [];
  });
  const conversations = [DIRECT_CONVERSATIONS.fileNames, GROUP_MESSAGE_FILES].flatMap((kind) =>
    withoutRepeated(itemsOf(kind)).map(buildConversationRecord),
  );
  const media = scanMediaFolders(POST_MEDIA_FOLDERS.map((name) => join(dataFolder, name)));
  const elements = sumCounts([NO_ENTITIES, ...tweets.map((tweet) => tweet.elements)]);
  const countMedia = (family: string) =>
    Object.entries(media.byMimeType).reduce(
      (sum, [type, count]) => sum + (type.startsWith(family) ? count : 0),
      0,
    );
  const inventory = buildInventory({
    pluginId: "x-twitter",
    filePath: sourcePath,
    fileSize: dataSize + media.sizeBytes,
    fileHash: digest.finish(),
    records: [...tweets, ...conversations],
    // The archive tells them beside the text, in which "#" and "@" may also mean something else.
    elementPatterns: { hashtag: [], mention: [], url: [], media: [] },
    resources: {
      total: media.total,
      byMimeType: media.byMimeType,
      totalBase64Chars: 0,
      estimatedBinaryBytes: media.sizeBytes,
    },
    versionStamp: stampVersion(versionInput, detectFormat(sourcePath)),
    componentInventory: {
      entries: tweets.length + conversations.length,
      images: countMedia("image/"),
      videos: countMedia("video/"),
      links: elements.url,
      mentions: elements.mention,
      tags: elements.hashtag,
    },
  });
  return { ...inventory, elements };
}

const detectFormat = (folder: string): FormatDetection => ({
  family: "x-twitter",
  version: "archive",
  confidence: existsSync(join(folder, "data/manifest.js")) ? 95 : 80,
});

/** Data files are scripts that assign their list to a variable. */
function parseDataFile(text: string): PlainRecord[] {
  const value: unknown = JSON.parse(text.replace(ASSIGNMENT, ""));
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

const NO_ENTITIES = { hashtag: 0, mention: 0, url: 0, media: 0 };

function buildTweetRecord({ id_str, full_text, created_at, entities }: PlainRecord): SourceRecord {
  const id = typeof id_str === "string" ? id_str : randomId();
  const _rawContent = typeof full_text === "string" ? full_text : "";
  const listed = (name: string) => (isRecord(entities) ? recordsIn(entities[name]) : []);
  const hashtags = listed("hashtags");
  const isDated = typeof created_at === "string" && TWEET_TIME.test(created_at);
  return {
    id,
    title: _rawContent.slice(0, TITLE_CHARS) || `Tweet ${id}`,
    contentChars: _rawContent.length,
    timestamps: isDated ? { created: Date.parse(created_at) } : {},
    tags: hashtags.flatMap(({ text }) => (typeof text === "string" ? [text] : [])),
    resourceCount: 0,
    elements: {
      hashtag: hashtags.length,
      mention: listed("user_mentions").length,
      url: listed("urls").length,
      media: listed("media").length,
    },
    attributes: { _rawContent },
  };
}

/** Archives repeat conversations. The longest of those with one id has all messages. */
function withoutRepeated(items: readonly PlainRecord[]): PlainRecord[] {
  const kept = new Map<unknown, PlainRecord>();
  for (const item of items) {
    const conversation = "conversationId" in item ? item : item.dmConversation;
    if (!isRecord(conversation)) continue;
    const id = conversation.conversationId ?? randomId();
    const known = kept.get(id);
    if (!known || recordsIn(conversation.messages).length > recordsIn(known.messages).length) {
      kept.set(id, { ...conversation, conversationId: id });
    }
  }
  return [...kept.values()];
}

function buildConversationRecord({ conversationId, messages }: PlainRecord): SourceRecord {
  const id = String(conversationId);
  const texts = recordsIn(messages).flatMap(({ messageCreate }) =>
    isRecord(messageCreate) && typeof messageCreate.text === "string" ? messageCreate.text || [] : [],
  );
  const _rawContent = texts.join("\n");
  return {
    id,
    title: `DM Conversation ${id}`,
    contentChars: _rawContent.length,
    timestamps: {},
    tags: [],
    resourceCount: 0,
    elements: {},
    attributes: { _rawContent },
  };
}

const randomId = (): string => String(randomInt(2 ** 47));

/** The pictures and videos of posts. What can't be examined is left out. */
function scanMediaFolders(folders: readonly string[]) {
  const byMimeType: Record<string, number> = {};
  let total = 0;
  let sizeBytes = 0;
  const paths = folders
    .filter(existsSync)
    .flatMap((folder) => readdirSync(folder).map((name) => join(folder, name)));
  for (const path of paths) {
    const stats = basename(path).startsWith(".") ? undefined : statIfReadable(path);
    if (!stats?.isFile()) continue;
    const mimeType = mimeTypeOfExtension(extname(path).slice(1).toLowerCase()) ?? "application/octet-stream";
    byMimeType[mimeType] = (byMimeType[mimeType] ?? 0) + 1;
    total += 1;
    sizeBytes += stats.size;
  }
  return { byMimeType, total, sizeBytes };
}

function statIfReadable(path: string) {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

const recordsIn = (value: unknown): PlainRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);

// An archive of X with 200,000 posts, read by its importer, beside a bare parse of them and a bare insert of their rows.
// The saved articles of a reading service follow, which can be run alone, too.
import { closeSync, createReadStream, mkdirSync, openSync, rmSync, writeFileSync, writeSync } from "node:fs";
import { join } from "node:path";
import { readJsonList } from "../src/main/features/import-v2/plugins/ai-conversations/read-json-list.ts";
import { XTwitterPluginV2 } from "../src/main/features/import-v2/plugins/x-twitter/x-twitter-plugin-v2.ts";
import { benchImporter } from "./support/importer-bench.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

const POSTS = Number(process.argv[2] ?? 200_000);
const MAX_RATIO = 2.5;
const ASSIGNMENT = "window.YTD.tweets.part0 = ";
const OWNER = "12497";
const SECOND_MS = 1000;

const words = new ZipfText(seededRandom(1));

const folder = makeTemporaryFolder();
mkdirSync(join(folder, "data"));
const file = join(folder, "data", "tweets.js");
writePosts();
const account = { accountId: OWNER, username: "ann" };
writeFileSync(
  join(folder, "data", "account.js"),
  `window.YTD.account.part0 = ${JSON.stringify([{ account }])}`,
);
await benchImporter({
  plugin: new XTwitterPluginV2(),
  source: { type: "directory", path: folder, recursive: true },
  file,
  conversationCount: POSTS,
  conversations: readJsonList(createReadStream(file, { start: ASSIGNMENT.length }), "X", "post"),
  isConversation: ({ container }) => container === "twitter-main-feed",
  maxRatio: MAX_RATIO,
});
rmSync(folder, { recursive: true });
await import("./articles.ts");

/** Latest first and indented, as X writes them. */
function writePosts(): void {
  const output = openSync(file, "w");
  writeSync(output, `${ASSIGNMENT}[`);
  for (let id = POSTS; id > 0; id -= 1) {
    writeSync(output, `${JSON.stringify(makePost(id), null, 2)}${id === 1 ? "]" : ","}`);
  }
  closeSync(output);
}

/** Every tenth post goes on with the one before it. */
function makePost(id: number) {
  const time = new Date(Date.UTC(2015, 0) + id * SECOND_MS).toUTCString();
  const [, day, month, year, clock] = /(\d+) (\w+) (\d+) ([\d:]+)/.exec(time)!;
  const place = { indices: ["0", "12"] };
  return {
    tweet: {
      edit_info: { initial: { editTweetIds: [`${id}`], editsRemaining: "5", isEditEligible: false } },
      retweeted: false,
      source: '<a href="https://example.org" rel="nofollow">A program</a>',
      entities: {
        hashtags: [{ text: words.words(1), ...place }],
        symbols: [],
        user_mentions: [{ name: words.words(2), screen_name: words.words(1), id_str: "87", ...place }],
        urls: [{ url: "https://t.co/x", expanded_url: "https://example.org/page", ...place }],
      },
      display_text_range: ["0", "46"],
      favorite_count: `${id % 50}`,
      id_str: `${id}`,
      truncated: false,
      retweet_count: "0",
      id: `${id}`,
      created_at: `${time.slice(0, 3)} ${month} ${day} ${clock} +0000 ${year}`,
      favorited: false,
      full_text: words.words(25),
      lang: "en",
      ...(id % 10 === 0 && { in_reply_to_status_id_str: `${id - 1}`, in_reply_to_user_id_str: OWNER }),
    },
  };
}

import type { PluginContext } from "../../framework/plugin-context.ts";
import { findParts, readArchiveFile } from "./archive-list.ts";
import { readTweet, type Tweet } from "./archive-records.ts";
import { LongPosts } from "./long-posts.ts";
import { numberByTime, readMoment } from "./number-by-time.ts";

/** Archives call it "tweets.js" today, and "tweet.js" before. */
export const MAIN_POST_FILES = ["tweets.js", "tweet.js"] as const;
/** Where its data files lie: before about 2020, beside each other at the top. */
export const DATA_FOLDERS = ["data", ""] as const;
/** With the posts that only members of a community or friends could read. */
export const POST_FILES = [...MAIN_POST_FILES, "community-tweet.js", "twitter-circle-tweet.js"] as const;

/** The posts of an archive, in its order. They are read anew each time: all of them together may not fit into memory. */
export class TweetList {
  count = 0;
  readonly longPosts = new LongPosts();
  readonly #context: PluginContext;
  readonly #moments: ReturnType<typeof readMoment>[] = [];
  #paths: readonly string[] = [];

  constructor(context: PluginContext) {
    this.#context = context;
  }

  async open(dataFolder: string): Promise<void> {
    this.#paths = await findParts(dataFolder, POST_FILES, this.#context);
    await this.longPosts.open(dataFolder, this.#context);
  }

  async *read(): AsyncGenerator<Tweet | undefined> {
    for (const path of this.#paths) {
      for await (const item of readArchiveFile(path, this.#context, "post")) {
        const post = readTweet(item);
        yield post && this.longPosts.complete(post);
      }
    }
  }

  /** Whoever reads the list for the first time also learns its length, and which posts are older than others. */
  async *readCounting(): AsyncGenerator<Tweet> {
    for await (const tweet of this.read()) {
      this.count += 1;
      this.#moments.push(readMoment(tweet?.created_at, tweet?.id_str));
      if (tweet) yield tweet;
    }
  }

  /** For each post of the archive, its number in the order of time. */
  numberPosts(): ArrayLike<number> {
    return numberByTime(this.#moments);
  }
}

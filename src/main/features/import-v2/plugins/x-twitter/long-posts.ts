import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { unescapePost } from "../../parsing/domain-trees/build-tweet-domain-ast.ts";
import { findParts, readArchiveFile } from "./archive-list.ts";
import { type LongText, readLongText, type Tweet } from "./archive-records.ts";
import { readArchiveTime } from "./archive-time.ts";

const FILE_NAME = "note-tweet.js";
/** Others are complete. Those of a thread are all posted in one second, and a short one may begin like a long one. */
const MAY_BE_CUT = /^.{100}|…/s;

/** The whole texts of long posts: where the posts stand, an archive has only their beginnings. */
export class LongPosts {
  readonly #textsBySecond = new Map<number, LongText[]>();
  #isDamaged = false;

  async open(dataFolder: string, context: PluginContext): Promise<void> {
    const { fsApi, logger, cancellationToken, pushWarning } = context;
    for (const path of await findParts(dataFolder, [FILE_NAME], context)) {
      try {
        for await (const item of readArchiveFile(path, context, "long post")) this.add(item);
      } catch (error) {
        cancellationToken.throwIfCancelled();
        this.#isDamaged = true;
        logger.warn(`Failed to parse ${FILE_NAME}`, { error: messageOf(error) });
        const message = `The long posts in "${fsApi.basename(path)}" could not be read: of some, only the beginning is there.`;
        pushWarning({ code: "UNREADABLE_LONG_POSTS", message, leftOut: { files: 1 } });
      }
    }
  }

  add(item: unknown): void {
    const text = readLongText(item);
    const second = secondOf(text?.createdAt);
    if (!text || second === undefined) return;
    const known = this.#textsBySecond.get(second);
    if (known) known.push(text);
    else this.#textsBySecond.set(second, [text]);
  }

  /** The archive names no post for them, so they are found by their time and beginning. */
  complete(post: Tweet): Tweet {
    const whole = this.#find(post);
    if (!whole) return post;
    const { text, urls, hashtags, mentions } = whole.core;
    const { entities } = post;
    const mentioned = entities?.user_mentions ?? [];
    // Those who are answered stand only in the beginning.
    const others = (mentions ?? [])
      .map(({ screenName }) => ({ screen_name: screenName }))
      .filter(({ screen_name: name }) => !mentioned.some(({ screen_name }) => screen_name === name));
    return {
      ...post,
      full_text: escapePost(text),
      entities: {
        ...entities,
        urls: (urls ?? []).map(({ shortUrl, expandedUrl }) => ({ url: shortUrl, expanded_url: expandedUrl })),
        hashtags: hashtags?.length ? hashtags : entities?.hashtags,
        user_mentions: [...mentioned, ...others],
      },
    };
  }

  /** Whether its end may stand where the archive can't be read. */
  mayLackEnd(post: Tweet): boolean {
    return this.#isDamaged && MAY_BE_CUT.test(post.full_text) && !this.#find(post);
  }

  #find({ created_at, full_text }: Tweet): LongText | undefined {
    const second = secondOf(created_at);
    if (second === undefined || !MAY_BE_CUT.test(full_text)) return undefined;
    // The text is stored a moment before its post.
    const texts = [second, second - 1].flatMap((time) => this.#textsBySecond.get(time) ?? []);
    if (texts.length === 0) return undefined;
    const beginning = wordsOf(full_text);
    return texts.find(({ core }) => beginning !== "" && wordsOf(core.text).startsWith(beginning));
  }
}

function secondOf(time: string | null | undefined): number | undefined {
  const date = readArchiveTime(time);
  return date ? Math.floor(date.getTime() / 1000) : undefined;
}

/** Without the people who are answered, links and the sign of the cut: these can differ between both texts. */
const wordsOf = (text: string): string =>
  unescapePost(text)
    .replace(/^(?:@\w+\s+)+/, "")
    .replace(/https?:\/\/\S*/g, "")
    .replace(/…\s*$/, "")
    .replace(/\s+/g, " ")
    .trim();

/** Posts are kept as X escapes them. Long texts are also found as they were written. */
const escapePost = (text: string): string =>
  /[<>]|&(?!(?:amp|lt|gt);)/.test(text)
    ? text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;")
    : text;

import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { buildPlainTextDomainAst } from "../build-plain-text-domain-ast.ts";
import type { ParsedTree } from "../parsed-tree.ts";

const ESCAPED: Readonly<Record<string, string>> = { "&amp;": "&", "&lt;": "<", "&gt;": ">" };

export const unescapePost = (text: string): string =>
  text.replace(/&(?:amp|lt|gt);/g, (escaped) => ESCAPED[escaped]!);

/** X shortens all links. The last one of an old repost can be cut off. */
export const SHORT_LINK = /https?:\/\/t\.co\/\w+(?![\w…])/g;

export function buildTweetDomainAst(text: string, metadata: PlainRecord | undefined): ParsedTree {
  return buildPlainTextDomainAst(readPostText(text, metadata), metadata);
}

/** A post or message as one reads it on X, with the targets of its links. Of these two, only posts are escaped. */
export function readPostText(text: string, { processed_data, entity, original }: PlainRecord = {}): string {
  const isPost = isRecord(processed_data) && processed_data.blockType === "tweet";
  const properties = isRecord(entity) && isRecord(entity.properties) ? entity.properties : {};
  const targets: readonly unknown[] = Array.isArray(properties.urls) ? properties.urls : [];
  const mediaLink = isRecord(original) && isRecord(original.media_link) ? original.media_link : {};
  const written = isPost ? unescapePost(text) : text;
  let linkCount = 0;
  return written.replace(SHORT_LINK, (link) => {
    const target = link === mediaLink.url ? mediaLink.expanded_url : targets[linkCount];
    linkCount += 1;
    return typeof target === "string" ? target : link;
  });
}

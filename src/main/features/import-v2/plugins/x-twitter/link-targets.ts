import { SHORT_LINK } from "../../parsing/domain-trees/build-tweet-domain-ast.ts";
import type { Tweet } from "./archive-records.ts";

export interface ShortLink {
  readonly url?: string | null | undefined;
  readonly expanded_url?: string | null | undefined;
}

/**
 * Where the links of a text lead, in its order: by that alone they are found again. A link without a target, such as that
 * to a picture, stands for itself where another one follows it.
 */
export function listLinkTargets(text: string, links: readonly ShortLink[]): string[] {
  const targetOf = ({ expanded_url, url }: ShortLink) => expanded_url || url || [];
  const known = new Map(links.map((link) => [link.url, targetOf(link)]));
  const shown: readonly string[] = text.match(SHORT_LINK) ?? [];
  const others = links.filter(({ url }) => !url || !shown.includes(url)).flatMap(targetOf);
  const listedCount = others.length > 0 ? shown.length : shown.findLastIndex((link) => known.has(link)) + 1;
  return [...shown.slice(0, listedCount).flatMap((link) => known.get(link) ?? link), ...others];
}

/** The link with which the text of a post leads to its pictures and films. All of them share it. */
export function findMediaLink({ full_text, entities }: Tweet): ShortLink | undefined {
  const media = entities?.media?.find(
    ({ url, expanded_url }) => url && expanded_url && full_text.includes(url),
  );
  return media && { url: media.url, expanded_url: media.expanded_url };
}

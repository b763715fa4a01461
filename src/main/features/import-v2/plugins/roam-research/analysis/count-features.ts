import type { RoamText } from "../entities/roam-text.ts";
import { LOCAL_ASSET } from "../local-assets.ts";
import type { RoamContentFeature } from "./roam-source-analysis.ts";

/** By the names of Roam's components. */
const COMPONENTS: ReadonlyMap<string, RoamContentFeature> = new Map([
  ["youtube", "youtubeEmbedCount"],
  ["pdf", "pdfEmbedCount"],
  ["video", "videoEmbedCount"],
  ["iframe", "iframeEmbedCount"],
  ["query", "queryCount"],
  ["todo", "todoCount"],
  ["done", "doneCount"],
]);
const EMBEDS = ["youtubeEmbedCount", "pdfEmbedCount", "videoEmbedCount", "iframeEmbedCount"];

/** An attribute's name begins its block: "Author:: Ann". */
const ATTRIBUTE = /^[^\n:]+::/;

/** Adds what a text holds besides words and links. */
export function countFeatures(
  counts: Record<RoamContentFeature, number>,
  text: string,
  { codeBlockCount, images, components }: RoamText,
): void {
  counts.codeBlockCount += codeBlockCount;
  counts.imageCount += images.length;
  // Most texts have neither, and looking for a plain word is the least work.
  if (text.includes("::") && ATTRIBUTE.test(text)) counts.attributeCount += 1;
  if (text.includes(LOCAL_ASSET)) counts.localAssetCount += text.split(LOCAL_ASSET).length - 1;
  for (const { kind } of components) {
    const feature = COMPONENTS.get(kind);
    if (!feature) continue;
    counts[feature] += 1;
    if (EMBEDS.includes(feature)) counts.totalEmbedCount += 1;
  }
}

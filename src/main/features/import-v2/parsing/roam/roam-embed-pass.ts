/*
 * Finds two spellings of an embed in the texts of a tree, the one EMBEDDED_FILE encloses and
 * {{[[embed]]: ((id))}}, and puts roamEmbed nodes in their place. roamEmbedPass sorts an enclosed
 * target with classifyRoamEmbed and leaves out the kinds its options switch off; toEmbedNode then
 * builds the node for both spellings. Images are passed over here, since roamImagePass makes nodes
 * of them.
 */
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { EMBEDDED_FILE, isExternalAddress, isImageTarget } from "./embedded-files.ts";
import { enclosureFinder, patternFinder } from "./find-syntax.ts";
import { replaceInTexts } from "./replace-in-texts.ts";
import { type RoamLiteral, roamData } from "./roam-node.ts";

/** No id is nearly as long as what it allows. */
const EMBED_COMPONENT = /\{\{\[\[embed\]\]\s*:\s*\(\(([^)]{1,200})\)\)\}\}/gi;

export type RoamEmbedKind = "block" | "youtube" | "twitter" | "pdf" | "video" | "other" | "page";

const KINDS: readonly (readonly [kind: RoamEmbedKind, test: RegExp])[] = [
  ["block", /^\(\(.*\)\)$/s],
  ["youtube", /youtube\.com|youtu\.be/],
  ["twitter", /x\.com|twitter\.com/],
  ["pdf", /\.pdf$/],
  ["video", /\.(?:mp4|webm|ogg|mov)$/i],
];
const INTERACTIVE_KINDS: readonly RoamEmbedKind[] = ["video", "youtube", "twitter"];

export interface RoamEmbedPassOptions {
  readonly blockEmbeds?: boolean;
  readonly pageEmbeds?: boolean;
  readonly mediaEmbeds?: boolean;
}

export interface RoamEmbedNode extends RoamLiteral<"roamEmbed"> {
  embedTarget: string;
  embedType: RoamEmbedKind;
}

declare module "mdast" {
  interface PhrasingContentMap {
    roamEmbed: RoamEmbedNode;
  }
  interface RootContentMap {
    roamEmbed: RoamEmbedNode;
  }
}

export function roamEmbedPass({
  blockEmbeds = true,
  pageEmbeds = true,
  mediaEmbeds = true,
}: RoamEmbedPassOptions = {}): MarkdownPass {
  // "other" stays wanted even when mediaEmbeds is false; that option governs youtube, twitter, pdf
  // and video.
  const isWanted = (kind: RoamEmbedKind) => {
    if (kind === "block") return blockEmbeds;
    if (kind === "page") return pageEmbeds;
    return mediaEmbeds || kind === "other";
  };
  const findFiles = enclosureFinder(EMBEDDED_FILE, (match, inner = "") => {
    const target = inner.trim();
    const kind = classifyRoamEmbed(target);
    return target && isWanted(kind) && !isImageTarget(target) ? toEmbedNode(match, target, kind) : undefined;
  });
  const findComponents = patternFinder(EMBED_COMPONENT, (match, inner = "") => {
    const blockId = inner.trim();
    return blockId ? toEmbedNode(match, blockId, "block", { blockId }) : undefined;
  });
  return (tree) => {
    replaceInTexts(tree, findFiles);
    // The component form doesn't go through isWanted, so the option for blocks is checked here.
    if (blockEmbeds) replaceInTexts(tree, findComponents);
  };
}

export function classifyRoamEmbed(target: string): RoamEmbedKind {
  const known = KINDS.find(([, test]) => test.test(target));
  if (known) return known[0];
  return isImageTarget(target) || isExternalAddress(target) ? "other" : "page";
}

function toEmbedNode(
  value: string,
  embedTarget: string,
  embedType: RoamEmbedKind,
  block?: { readonly blockId: string },
): RoamEmbedNode {
  const url = isExternalAddress(embedTarget) ? embedTarget : undefined;
  const platform = {
    syntaxType: "embed",
    embedTarget,
    embedType,
    ...block,
    interactive: INTERACTIVE_KINDS.includes(embedType),
    ...(url && { url, provider: providerOf(url, embedType) }),
  };
  return {
    type: "roamEmbed",
    value,
    embedTarget,
    embedType,
    data: roamData(platform, "div", {
      className: ["roam-embed", `embed-${embedType}`],
      "data-embed-target": embedTarget,
      "data-embed-type": embedType,
    }),
  };
}

/**
 * URL.parse gives null instead of throwing, so an address it can't read has no provider.
 */
const providerOf = (url: string, kind: RoamEmbedKind): string | undefined =>
  kind === "youtube" || kind === "twitter" ? kind : URL.parse(url)?.host;

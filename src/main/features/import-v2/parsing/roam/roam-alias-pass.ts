/*
 * Turns links with words of their own, to a Roam page or block, into roamAlias nodes. The pass
 * walks the tree twice: first it cuts aliases out of plain texts, then it replaces the link nodes
 * that the markdown parser made of others. Both ways end in the same toNode, so a node looks alike
 * wherever it came from. Page aliases become anchors with an address, block aliases spans with the
 * block's id.
 */
import type { Link, PhrasingContent, Root } from "mdast";
import { visit } from "unist-util-visit";
import { plainText } from "../../shared/markdown/plain-text.ts";
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { findBalancedBrackets } from "./balanced-pairs.ts";
import { aliasFinder, type RoamAliasMatch } from "./find-roam-alias.ts";
import type { FoundSyntax } from "./find-syntax.ts";
import { DEFAULT_BASE_URL, normalizePageName, pageAddress } from "./page-address.ts";
import { replaceInTexts } from "./replace-in-texts.ts";
import { type RoamNodeData, type RoamParent, roamData, textNode } from "./roam-node.ts";

/**
 * A block id has exactly nine letters, digits, underscores or hyphens. A link to "((abc))"
 * therefore stays an ordinary link.
 */
const BLOCK_DESTINATION = /^\(\(([\w-]{9})\)\)$/;

export interface RoamAliasPassOptions {
  readonly baseUrl?: string;
  readonly normalizer?: (pageName: string) => string;
}

type Alias = Pick<RoamAliasMatch, "displayText" | "target" | "targetType">;

export interface RoamAliasNode extends RoamParent<"roamAlias">, Alias {}

declare module "mdast" {
  interface PhrasingContentMap {
    roamAlias: RoamAliasNode;
  }
  interface RootContentMap {
    roamAlias: RoamAliasNode;
  }
}

export function roamAliasPass({
  baseUrl = DEFAULT_BASE_URL,
  normalizer = normalizePageName,
}: RoamAliasPassOptions = {}): MarkdownPass {
  const toNode = (alias: Alias): RoamAliasNode => {
    const data = alias.targetType === "page" ? pageData(alias, baseUrl, normalizer) : blockData(alias);
    return { type: "roamAlias", ...alias, children: [textNode(alias.displayText)], data };
  };
  return (tree) => {
    replaceInTexts(tree, (text) => findAliases(text, toNode));
    replaceLinks(tree, toNode);
  };
}

function findAliases(text: string, toNode: (alias: Alias) => RoamAliasNode): FoundSyntax<PhrasingContent>[] {
  const found: FoundSyntax<PhrasingContent>[] = [];
  const findAlias = aliasFinder(text);
  // Going on from the end of the last match keeps the places ascending, which aliasFinder
  // requires, and the pieces from overlapping, which the cutting of texts relies on.
  for (let match = findAlias(0); match; match = findAlias(match.end)) {
    const { start, end, displayText, target, targetType } = match;
    found.push({ start, end, result: toNode({ displayText, target, targetType }) });
  }
  return found;
}

/** To a markdown parser, most aliases are links. */
function replaceLinks(tree: Root, toNode: (alias: Alias) => RoamAliasNode): void {
  visit(tree, "link", (link, index, parent) => {
    const alias = readLink(link);
    // The alias takes the link's own index, so its siblings keep their places.
    if (alias && parent && index !== undefined) parent.children[index] = toNode(alias);
  });
}

function readLink(link: Link): Alias | undefined {
  const displayText = plainText(link);
  // A link without any text has nothing to display and stays a link.
  if (!displayText) return undefined;
  const [, uid] = BLOCK_DESTINATION.exec(link.url) ?? [];
  if (uid) return { displayText, target: uid, targetType: "block" };
  if (!link.url.startsWith("[[") || !link.url.endsWith("]]")) return undefined;
  // The pair is matched with its nesting: "[[a [[b]]]]" gives "a [[b]]". An inner pair that takes
  // the only closing signs, as in "[[a [[b]]", leaves the outer one open, and the link stays.
  const page = findBalancedBrackets(link.url, 0);
  return page && { displayText, target: page.content, targetType: "page" };
}

function pageData(
  { displayText, target }: Alias,
  baseUrl: string,
  normalizer: (pageName: string) => string,
): RoamNodeData {
  // With the defaults, "Project Plan" becomes "project-plan" and the address "/page/project-plan".
  // The name as written is kept beside it as pageName.
  const normalizedPageName = normalizer(target);
  const page = { pageName: target, normalizedPageName };
  // Put together anew, since a link node carries only its label and address, not its source.
  // Formatting within the label is thus not in it.
  const rawSyntax = `[${displayText}]([[${target}]])`;
  return roamData(aliasPlatform({ displayText, target, targetType: "page" }, page, rawSyntax), "a", {
    className: ["roam-alias", "page-alias"],
    href: pageAddress(baseUrl, normalizedPageName),
    "data-page": normalizedPageName,
    "data-display": displayText,
  });
}

function blockData(alias: Alias): RoamNodeData {
  const { displayText, target } = alias;
  const rawSyntax = `[${displayText}](((${target})))`;
  return roamData(aliasPlatform(alias, { blockUid: target }, rawSyntax), "span", {
    className: ["roam-alias", "block-alias"],
    "data-block-uid": target,
    "data-display": displayText,
  });
}

const aliasPlatform = (alias: Alias, details: object, rawSyntax: string) => ({
  syntaxType: "alias",
  ...alias,
  ...details,
  isInternal: true,
  createLink: true,
  rawSyntax,
});

/*
 * Turns balanced [[...]] pairs in the texts of a tree into links to pages, or into dates if
 * parseRoamDate can read them. bracketFinder hands over one pair after another, toNode decides
 * what becomes of it, and replaceInTexts puts the results in at the places found. Pairs right
 * behind "#" or "!" are left alone, as other passes handle them.
 */
import type { PhrasingContent } from "mdast";
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { type BalancedPair, bracketFinder } from "./balanced-pairs.ts";
import type { FoundSyntax } from "./find-syntax.ts";
import { DEFAULT_BASE_URL, normalizePageName, pageAddress } from "./page-address.ts";
import { parseRoamDate, type RoamDate } from "./parse-roam-date.ts";
import { replaceInTexts } from "./replace-in-texts.ts";
import { type RoamParent, roamData, textNode } from "./roam-node.ts";

/** They hold what extends Roam itself. */
const SPECIAL_NAMESPACES: readonly unknown[] = ["roam", "extension"];

export interface RoamWikilinkPassOptions {
  readonly baseUrl?: string;
  /**
   * Gets the trimmed name, not the normalized one. Without this function the node has no "exists"
   * at all, which is not the same as false.
   */
  readonly pageExists?: (pageName: string) => boolean;
  readonly normalizer?: (pageName: string) => string;
  readonly detectDates?: boolean;
  readonly detectNamespaces?: boolean;
}

export interface RoamWikilinkNode extends RoamParent<"roamWikilink"> {
  pageName: string;
}

export interface RoamDateNode extends RoamParent<"date">, RoamDate {}

declare module "mdast" {
  interface PhrasingContentMap {
    roamWikilink: RoamWikilinkNode;
    date: RoamDateNode;
  }
  interface RootContentMap {
    roamWikilink: RoamWikilinkNode;
    date: RoamDateNode;
  }
}

export function roamWikilinkPass(options: RoamWikilinkPassOptions = {}): MarkdownPass {
  const toNode = ({ match, content }: BalancedPair): PhrasingContent => {
    const pageName = content.trim();
    // A blank name, as in "[[ ]]", gives its own source back as text.
    if (!pageName) return textNode(match);
    // Dates are looked for unless the option is exactly false, and parseRoamDate gets the match
    // with its brackets.
    const date = options.detectDates === false ? undefined : parseRoamDate(match);
    return date ? toDateNode(date, match) : toWikilinkNode(pageName, match, options);
  };
  return (tree) =>
    replaceInTexts(tree, (text) => {
      const found: FoundSyntax<PhrasingContent>[] = [];
      const findPair = bracketFinder(text);
      // Going on from pair.end skips what lies inside a pair: "[[a [[b]] c]]" is one link named "a
      // [[b]] c", with none for "b".
      for (let pair = findPair(0); pair; pair = findPair(pair.end)) {
        const { start, end } = pair;
        // These are tags and embedded files.
        if (!["#", "!"].includes(text[start - 1]!)) found.push({ start, end, result: toNode(pair) });
      }
      return found;
    });
}

function toDateNode({ format, dateString, parsed }: RoamDate, rawSyntax: string): RoamDateNode {
  const { year, month, day } = parsed;
  // A relative date such as "[[Tomorrow]]" has no year and so no datetime; May 5, 2021 gives
  // "2021-05-05".
  const datetime =
    year === null ? undefined : `${year}-${String(month).padStart(2, "0")}-${String(day).padStart(2, "0")}`;
  return {
    type: "date",
    dateString,
    format,
    parsed,
    children: [textNode(dateString)],
    data: roamData({ format, isReference: true, rawSyntax }, "time", {
      className: ["date-reference"],
      datetime,
    }),
  };
}

function toWikilinkNode(
  pageName: string,
  rawSyntax: string,
  {
    baseUrl = DEFAULT_BASE_URL,
    pageExists,
    normalizer = normalizePageName,
    detectNamespaces = true,
  }: RoamWikilinkPassOptions,
): RoamWikilinkNode {
  // With detectNamespaces off the whole name is one segment, so a name with "/" counts as flat.
  const segments = detectNamespaces ? pageName.split("/") : [pageName];
  const namespace = segments.slice(0, -1);
  const hasNamespace = namespace.length > 0;
  const normalizedPageName = normalizer(pageName);
  // "roam/css" has the namespace ["roam"], the leafName "css" and the depth 1. A flat name has an
  // empty namespace, so namespace[0] is undefined and isSpecialNamespace is false, even for a page
  // named "roam".
  const platform = {
    syntaxType: "wikilink",
    pageName,
    normalizedPageName,
    rawSyntax,
    bidirectional: true,
    ...(pageExists && { exists: pageExists(pageName) }),
    hasNamespace,
    namespace,
    leafName: segments.at(-1),
    depth: namespace.length,
    isSpecialNamespace: SPECIAL_NAMESPACES.includes(namespace[0]),
  };
  return {
    type: "roamWikilink",
    pageName,
    children: [textNode(pageName)],
    data: roamData(platform, "a", {
      className: ["roam-wikilink", hasNamespace ? "has-namespace" : "flat"],
      href: pageAddress(baseUrl, normalizedPageName),
      "data-page": normalizedPageName,
    }),
  };
}

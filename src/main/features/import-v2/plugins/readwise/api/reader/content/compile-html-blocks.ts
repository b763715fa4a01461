import { hash } from "node:crypto";
import type { Element, Nodes } from "hast";
import type { PluginBlockOutput } from "../../../../../framework/plugin-block-output.ts";
import type { BlockDates } from "../../../readwise-dates.ts";
import { v3ContentBlockUid } from "../../source-uids.ts";
import { extractHtmlContentBlockEntity, sanitizeAttributes } from "./describe-html-block.ts";
import type { HtmlBlockCandidate } from "./detect-html-blocks.ts";
import { hasContent, isSkipped } from "./html-elements.ts";

export interface ArticlePlace extends BlockDates {
  readonly documentUid: string;
  readonly documentId: string;
  readonly firstSequence: number;
}

const HASH_LENGTH = 16;

/** The blocks of an article's text, without those elements that hold nothing but other blocks. */
export function* compileHtmlBlocks(
  candidates: readonly HtmlBlockCandidate[],
  html: string,
  { documentUid, documentId, firstSequence, ctime, mtime }: ArticlePlace,
): Generator<PluginBlockOutput> {
  const nested = nodesByParent(candidates);
  const occurrences = new Map<string, number>();
  for (const candidate of candidates) {
    const { node, structureType, sequence } = candidate;
    const leftOut = nested.get(candidate) ?? NONE;
    if (!hasContent(node, leftOut)) continue;
    const content = serializeWithout(node, leftOut, html);
    const contentHash = generateContentHash(content);
    const occurrence = occurrences.get(contentHash) ?? 0;
    occurrences.set(contentHash, occurrence + 1);
    yield {
      source_uid: v3ContentBlockUid(documentId, contentHash, occurrence),
      content,
      ctime,
      mtime,
      structure_type: structureType,
      is_boundary: false,
      is_entry: false,
      container: documentUid,
      sequence: firstSequence + sequence,
      metadata: {
        ...extractHtmlContentBlockEntity(node, ctime, leftOut),
        original: { htmlTag: node.tagName, attributes: sanitizeAttributes(node.properties) },
        processed_data: { blockType: "content", datasource: "readwise-reader", apiVersion: "v3" },
      },
    };
  }
}

const NONE: ReadonlySet<Nodes> = new Set();

function nodesByParent(candidates: readonly HtmlBlockCandidate[]): Map<HtmlBlockCandidate, Set<Nodes>> {
  const nodes = new Map<HtmlBlockCandidate, Set<Nodes>>();
  for (const { node, parent } of candidates) {
    if (!parent) continue;
    const siblings = nodes.get(parent);
    if (siblings) siblings.add(node);
    else nodes.set(parent, new Set([node]));
  }
  return nodes;
}

/** As the service wrote it. */
function serializeWithout(element: Element, leftOut: ReadonlySet<Nodes>, html: string): string {
  const [start, end] = rangeOf(element);
  const kept: string[] = [];
  let position = start;
  for (const [cutStart, cutEnd] of findCuts(element, leftOut)) {
    if (cutStart < position || cutEnd > end) continue;
    kept.push(html.slice(position, cutStart));
    position = cutEnd;
  }
  const written = kept.join("") + html.slice(position, end);
  // Loose text was made a paragraph by us.
  const isWritten = element.tagName !== "p" || /^<p[\s/>]/i.test(written);
  return isWritten ? written : `<p>${written}</p>`;
}

function* findCuts(element: Element, leftOut: ReadonlySet<Nodes>): Generator<readonly [number, number]> {
  for (const child of element.children) {
    if (leftOut.has(child) || isSkipped(child)) yield rangeOf(child);
    else if (child.type === "element") yield* findCuts(child, leftOut);
  }
}

/** What the parser has added by itself stands nowhere. */
const rangeOf = ({ position }: Nodes): readonly [number, number] => [
  position?.start.offset ?? 0,
  position?.end.offset ?? 0,
];

const generateContentHash = (html: string): string => hash("sha256", html).slice(0, HASH_LENGTH);

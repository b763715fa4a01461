/*
 * Turns the references to search results and files in ChatGPT text into citationMarker nodes. Each
 * pattern has a replacer that reads its match into citations and hands them to toCitationMarker,
 * which builds the node or returns false. On false, findAndReplace leaves the matched text as it
 * stands. The finished node holds the citations as objects and, as JSON, in the properties of a
 * span.
 */
import type { Literal } from "mdast";
import { findAndReplace } from "mdast-util-find-and-replace";
import {
  BARE_CITATIONS,
  type ChatgptCitation,
  MARKED_CITATIONS,
  NUMBERED_PAGE,
  nameSearchedFile,
  parseCitations,
  SEARCHED_FILE,
  writeCitations,
} from "../../../../../../shared/reading/chatgpt-signs.ts";
import type { MarkdownPass } from "./markdown-pass.ts";
import type { RenderedNodeData } from "./rendered-node-data.ts";

export interface ChatgptCitationMarkerPassOptions {
  /** When false, only the numbers of the results stay in the text. */
  readonly preserveOriginal?: boolean;
}

export interface CitationMarkerNode extends Literal {
  type: "citationMarker";
  citations: ChatgptCitation[];
  data: RenderedNodeData & { datasource: "chatgpt"; platform: Record<string, unknown> };
}

declare module "mdast" {
  interface PhrasingContentMap {
    citationMarker: CitationMarkerNode;
  }
  interface RootContentMap {
    citationMarker: CitationMarkerNode;
  }
}

export function chatgptCitationMarkerPass({
  preserveOriginal = true,
}: ChatgptCitationMarkerPassOptions = {}): MarkdownPass {
  const replace = (match: string, references: string) =>
    toCitationMarker(parseCitations(references), preserveOriginal && match);
  // The patterns run in turn over text nodes, so a later one cannot match inside a marker that is
  // already made. Pages count from one but searchIndex from zero: page 13 is stored as 12 and
  // shown as [13].
  return (tree) =>
    findAndReplace(tree, [
      [MARKED_CITATIONS, replace],
      [BARE_CITATIONS, replace],
      [
        NUMBERED_PAGE,
        (match: string, citationKey: string, page: string) =>
          toCitationMarker(
            [{ turnIndex: 0, searchIndex: Number.parseInt(page, 10) - 1, citationKey }],
            preserveOriginal && match,
          ),
      ],
      [
        SEARCHED_FILE,
        (match: string, citationKey: string, search: string, result: string, name: string) =>
          toCitationMarker(
            [{ turnIndex: Number(search), searchIndex: Number(result), citationKey }],
            preserveOriginal ? match : writeFileName(name),
          ),
      ],
    ]);
}

function writeFileName(name: string): string | false {
  // Without a usable name the result is false, and toCitationMarker falls back to the number:
  // 【4:1†source】 becomes [2].
  const fileName = nameSearchedFile(name);
  return fileName !== undefined && `[${fileName}]`;
}

export function toCitationMarker(
  citations: ChatgptCitation[],
  original: string | false,
): CitationMarkerNode | false {
  // A match that names no result makes no node, so its text is not lost.
  if (citations.length === 0) return false;
  return {
    type: "citationMarker",
    value: original || writeCitations(citations),
    citations,
    data: {
      datasource: "chatgpt",
      platform: {
        type: "chatgpt",
        syntaxType: "citation-marker",
        citations,
        citationCount: citations.length,
        parsedAt: Date.now(),
      },
      hName: "span",
      hProperties: {
        className: ["citation-marker"],
        "data-citations": JSON.stringify(citations),
        "data-platform": "chatgpt",
      },
    },
  };
}

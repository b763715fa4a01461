import type { Literal } from "mdast";
import { findAndReplace } from "mdast-util-find-and-replace";
import type { MarkdownPass } from "./markdown-pass.ts";
import type { RenderedNodeData } from "./rendered-node-data.ts";

const MARKED_CITATIONS = /\uE200cite\uE202([^\uE200\uE201]*)\uE201/g;
const BARE_CITATIONS = /cite((?:turn\d+search\d+)+)/g;
/** Of older texts and of long reports: a page by its number, and mostly the lines in it. */
const NUMBERED_PAGE = /【((\d+)†(?:source|L\d+(?:-L\d+)?))】/g;
/** A file that was searched, by the number of the search and its own, and mostly by its name. */
const FILE = /【((\d+):(\d+)†([^【】\n]+))】/g;
const NO_NAME = /^(?:source|L\d[\dL-]*)$/;
const MARKUP_CHARACTERS = /[\uE200-\uE202]/g;
/** Of a search, or of another way to the web, such as "turn0news3". */
const CITATION = /turn(\d+)[a-z]+(\d+)/g;

export interface ChatgptCitationMarkerPassOptions {
  /** When false, only the numbers of the results stay in the text. */
  readonly preserveOriginal?: boolean;
}

export interface ChatgptCitation {
  readonly turnIndex: number;
  /** Among the results of the search, from 0. */
  readonly searchIndex: number;
  readonly citationKey: string;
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
    toCitationMarker(parseCitations(references.replace(MARKUP_CHARACTERS, "")), preserveOriginal && match);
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
        FILE,
        (match: string, citationKey: string, search: string, result: string, name: string) =>
          toCitationMarker(
            [{ turnIndex: Number(search), searchIndex: Number(result), citationKey }],
            preserveOriginal ? match : !NO_NAME.test(name) && `[${name}]`,
          ),
      ],
    ]);
}

export function parseCitations(references: string): ChatgptCitation[] {
  return Array.from(references.matchAll(CITATION), ([citationKey, turn = "", search = ""]) => ({
    turnIndex: Number.parseInt(turn, 10),
    searchIndex: Number.parseInt(search, 10),
    citationKey,
  }));
}

export function toCitationMarker(
  citations: ChatgptCitation[],
  original: string | false,
): CitationMarkerNode | false {
  if (citations.length === 0) return false;
  return {
    type: "citationMarker",
    value: original || `[${citations.map(({ searchIndex }) => searchIndex + 1).join(", ")}]`,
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

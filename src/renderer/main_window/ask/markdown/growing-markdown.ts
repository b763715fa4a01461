import type { Definition, Root, RootContent } from "mdast";
import { fromMarkdown, type Options } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import { visit } from "unist-util-visit";
import { formulaPass, protectFormulas } from "../../../../../shared/markdown/formulas.ts";
import { hasTooMuchMarkup } from "../../../../../shared/markdown/has-too-much-markup.ts";
import type { ContentNode } from "../../content/content-tree.ts";
import { closeOpenMarks } from "./close-open-marks.ts";
import { type Definitions, toContent } from "./to-content.ts";

/** A paragraph, a list, a table: what stands at the top of a text. */
export type Section = readonly ContentNode[];

/** Single tildes mean "about". */
const SYNTAX: Options = { extensions: [gfm({ singleTilde: false })], mdastExtensions: [gfmFromMarkdown()] };
/** Texts refer to them from before and behind. */
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/m;

/** Reads a markdown text again and again while it grows, and only its last section anew. */
export class GrowingMarkdown {
  #finished: readonly Section[] = [];
  #finishedText = "";

  /** Sections that are finished stay the same objects. */
  read(text: string, isGrowing: boolean): readonly Section[] {
    if (!text.startsWith(this.#finishedText) || (!isGrowing && DEFINITION.test(text))) {
      this.#finished = [];
      this.#finishedText = "";
    }
    const rest = text.slice(this.#finishedText.length);
    if (hasTooMuchMarkup(rest)) return [...this.#finished, [rest]];
    const tree = parse(isGrowing ? closeOpenMarks(rest) : rest);
    const { children } = tree;
    const definitions = findDefinitions(tree);
    const sections = children.map((node) => toContent([node], definitions));
    if (!isGrowing) return [...this.#finished, ...sections];
    const all = [...this.#finished, ...sections];
    const last = children.at(-1);
    if (children.length > 1 && last) {
      this.#finished = all.slice(0, -1);
      this.#finishedText = text.slice(0, this.#finishedText.length + startOfLine(rest, last));
    }
    return all;
  }
}

function parse(text: string): Root {
  const source = protectFormulas(text);
  const tree = fromMarkdown(source, SYNTAX);
  if (source !== text) formulaPass(tree);
  return tree;
}

/** The indentation of a section belongs to it. */
const startOfLine = (text: string, { position }: RootContent): number =>
  text.lastIndexOf("\n", (position?.start.offset ?? 0) - 1) + 1;

function findDefinitions(tree: Root): Definitions {
  const links = new Map<string, Definition>();
  const footnotes = new Map<string, number>();
  visit(tree, (node) => {
    // As in markdown, the first one holds.
    if (node.type === "definition" && !links.has(node.identifier)) links.set(node.identifier, node);
    if (node.type === "footnoteReference" && !footnotes.has(node.identifier))
      footnotes.set(node.identifier, footnotes.size + 1);
  });
  return { links, footnotes };
}

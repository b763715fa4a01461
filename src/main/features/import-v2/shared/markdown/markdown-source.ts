import type { ListItem, Node, Root } from "mdast";
import { type CompileContext, fromMarkdown, type Token } from "mdast-util-from-markdown";
import { frontmatterFromMarkdown } from "mdast-util-frontmatter";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { frontmatter } from "micromark-extension-frontmatter";
import { protectFormulas, unprotectFormulas } from "../../../../../../shared/markdown/formulas.ts";
import { unprotectPass } from "../../../../../../shared/markdown/protected-text.ts";
import { gfmSyntax } from "./gfm-syntax.ts";

// To make them anew would take a third of the time of a short text.
const SYNTAX = [gfmSyntax(), frontmatter(["yaml"])];
const TREE_EXTENSIONS = [gfmFromMarkdown(), frontmatterFromMarkdown(["yaml"])];

export interface Range {
  readonly start: number;
  readonly end: number;
}

interface LineStart {
  /** The quote marks and list indentations before the line's own text, outermost first. */
  readonly containers: Range[];
  indentation?: Range;
}

/** A markdown text with its syntax tree, which can give back what was written for a node. */
export class MarkdownSource {
  readonly tree: Root;
  readonly #text: string;
  readonly #lineStarts = new Map<number, LineStart>();
  readonly #addresses = new Map<Node, Range>();

  constructor(markdown: string) {
    // The parser leaves the mark out of its count of characters.
    this.#text = markdown.replace(/^\uFEFF/, "");
    const noteContainer = (token: Token) => {
      this.#lineStart(token).containers.push(rangeOf(token));
    };
    const noteIndentation = (token: Token) => {
      this.#lineStart(token).indentation = rangeOf(token);
    };
    const addresses = this.#addresses;
    function noteAddress(this: CompileContext, token: Token) {
      addresses.set(this.stack.at(-1)!, rangeOf(token));
    }
    const enter = {
      definitionDestination: noteAddress,
      resourceDestination: noteAddress,
      blockQuotePrefix: noteContainer,
      listItemIndent: noteContainer,
      linePrefix: noteIndentation,
    };
    const text = protectFormulas(this.#text);
    this.tree = fromMarkdown(text, { extensions: SYNTAX, mdastExtensions: [...TREE_EXTENSIONS, { enter }] });
    if (text !== this.#text) unprotectPass(this.tree, unprotectFormulas);
  }

  /** Where a link, a picture or a definition has its address, with the signs around that: `<a b.png>`. */
  addressOf(node: Node): Range | undefined {
    return this.#addresses.get(node);
  }

  /** What was written for a node, as it would read outside of its outermost quotes and list items. */
  rawOf(node: Node, containerCount: number): string {
    return this.#cut(node, (line) => line.containers.slice(0, containerCount));
  }

  /** What was written inside of a quote. */
  rawInside(quote: Node, containerCount: number): string {
    return this.rawOf(quote, containerCount + 1).replace(/^> ?/, "");
  }

  /** A fence may be indented, and its code is indented as much. */
  rawFence(code: Node): string {
    return this.#cut(code, ({ containers, indentation }) => {
      const isOfCode = indentation && indentation.start >= (containers.at(-1)?.end ?? 0);
      return isOfCode ? [...containers, indentation] : containers;
    });
  }

  /** What stands in a node's first line for the quotes and items around it; nothing when it shares their line. */
  prefixOf({ position }: Node, containerCount: number): string | undefined {
    const containers = this.#lineStarts.get(position?.start.line ?? 0)?.containers ?? [];
    const first = containers[0];
    const last = containers[containerCount - 1];
    return first && last && this.#text.slice(this.#startOfLine(first.start), last.end);
  }

  /** An item's sign with all blanks around it; nothing when its text begins in another line. */
  markerOf({ position, children: [text] }: ListItem, containerCount: number): string | undefined {
    if (!position || text?.position?.start.line !== position.start.line) return undefined;
    const start = position.start.offset ?? 0;
    const container = this.#lineStarts.get(position.start.line)?.containers[containerCount - 1];
    const isInOwnLine = containerCount === 0 || container;
    const from = isInOwnLine ? Math.max(this.#startOfLine(start), container?.end ?? 0) : start;
    return this.#text.slice(from, text.position.start.offset).replace(/\[[ xX]\][ \t]+$/, "");
  }

  #cut({ position }: Node, findPrefixes: (line: LineStart) => readonly Range[]): string {
    if (!position) return "";
    let from = position.start.offset ?? 0;
    let raw = "";
    for (let line = position.start.line + 1; line <= position.end.line; line += 1) {
      const lineStart = this.#lineStarts.get(line);
      const prefixes = lineStart ? findPrefixes(lineStart) : [];
      const first = prefixes[0];
      const last = prefixes.at(-1);
      if (!first || !last) continue;
      raw += this.#text.slice(from, this.#startOfLine(first.start));
      from = last.end;
    }
    return raw + this.#text.slice(from, position.end.offset);
  }

  // Only blanks can stand before the first prefix.
  #startOfLine(offset: number): number {
    let start = offset;
    while (this.#text[start - 1] === " " || this.#text[start - 1] === "\t") start -= 1;
    return start;
  }

  #lineStart({ start: { line } }: Token): LineStart {
    const known = this.#lineStarts.get(line);
    if (known) return known;
    const lineStart = { containers: [] };
    this.#lineStarts.set(line, lineStart);
    return lineStart;
  }
}

function rangeOf({ start, end }: Token): Range {
  return { start: start.offset, end: end.offset };
}

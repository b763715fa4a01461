import { escapeHref } from "../../transform/escape-xml.ts";
import { escapeAroundTags, markTag } from "../../transform/marked-tags.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import { documentTitle } from "../document-title.ts";
import { type DatedRow, readEntryFacts, writeTime } from "../entry-facts.ts";
import { type ExportedTree, textOf } from "../exported-tree.ts";
import { headingLevelOf } from "../heading-level-of.ts";
import { leaveOutTitle } from "../leave-out-title.ts";
import { linkLeftFiles } from "../links/link-left-files.ts";
import { nestItems } from "../nest-items.ts";
import type { QuotedRow } from "../open-quotes.ts";
import { rowsToShow } from "../rows-to-show.ts";
import type { TextOutput } from "../text-file.ts";
import { cutAtLinks } from "../write-details.ts";
import { escapeHtml } from "./escape-html.ts";

const NOTHING = /(?!)/;
/** Their texts begin with it. */
const TELLS_ITS_DATE = /"entity":\{"type":"(?:Email|Event|Post)"/;

/** A page with the root as its heading and everything else in nested lists. */
export function renderHtml(tree: ExportedTree, output: TextOutput): void {
  const title = documentTitle(tree.root);
  output.write(`<!DOCTYPE html>
<html lang="en">
<head>
  <meta charset="UTF-8">
  <title>${escapeHtml(title)}</title>
  <style>
    body { font-family: system-ui; max-width: 800px; margin: 2em auto; padding: 0 1em; }
    ul { list-style-type: disc; }
    li, .depth-0 { white-space: pre-wrap; }
    li:has(> :is(h1, h2, h3, h4, h5, h6, table)) { list-style: none; }
    li.quote { white-space: normal; list-style: none; }
    blockquote { border-left: 3px solid silver; margin: 0; padding-left: 1em; }
    table { border-collapse: collapse; }
    td { border: 1px solid silver; padding: 0 0.5em; vertical-align: top; }
    pre { margin: 0; overflow-x: auto; }
    img, video { max-width: 100%; }
    .depth-0 { font-size: 1.5em; font-weight: bold; }
  </style>
</head>
<body>
`);
  const outline = new PageOutline(output);
  const rows = nestItems(rowsToShow(tree, (lines) => lines.map(linkAddresses).join("\n")));
  // There, the whole text of the root is the heading.
  const form = { written: escapeHtml(title), write: toMarkup, firstLine: NOTHING };
  const texts = leaveOutTitle(rows, title, form);
  for (const row of linkLeftFiles(texts, tree.files)) {
    outline.moveTo(row);
    const text = toMarkup(row);
    if (row.depth === 0) output.write(`<h1 class="depth-0">${text}</h1>\n${writeDate(row)}`);
    else if (text !== "") output.write(`<li>${headingLevelOf(row) > 0 ? `<b>${text}</b>` : text}</li>\n`);
  }
  outline.moveTo({ depth: 0 });
  output.write("</body>\n</html>");
}

const toMarkup = (row: DocumentRow): string => escapeAroundTags(textOf(row), escapeHtml);

function writeDate(root: DatedRow): string {
  if (TELLS_ITS_DATE.test(root.metadata ?? "")) return "";
  const { created } = readEntryFacts(root);
  return created ? `<p><time datetime="${escapeHtml(created)}">${writeTime(created)}</time></p>\n` : "";
}

interface OpenElement {
  readonly depth: number;
  /** The id of a quotation. Every other element is a list. */
  readonly quote?: number;
  readonly end: string;
}

/** The lists and quotations in which a text lies. */
class PageOutline {
  readonly #output: TextOutput;
  readonly #open: OpenElement[] = [];

  constructor(output: TextOutput) {
    this.#output = output;
  }

  moveTo({ depth, quotes = [] }: Pick<QuotedRow, "depth" | "quotes">): void {
    const isLeft = (element: OpenElement) =>
      element.depth > depth || (element.quote !== undefined && !quotes.includes(element.quote));
    const left = this.#open.findIndex(isLeft);
    if (left >= 0) for (const { end } of this.#open.splice(left).reverse()) this.#output.write(end);
    for (let level = this.#open.at(-1)?.depth ?? 0; level < depth; ) {
      this.#begin({ depth: ++level, end: "</ul>\n" }, "<ul>\n");
    }
    for (const quote of quotes) {
      if (this.#open.some((element) => element.quote === quote)) continue;
      const end = "</ul></blockquote></li>\n";
      this.#begin({ depth, quote, end }, '<li class="quote"><blockquote><ul>\n');
    }
  }

  #begin(element: OpenElement, start: string): void {
    this.#output.write(start);
    this.#open.push(element);
  }
}

const linkAddresses = (line: string): string =>
  cutAtLinks(line)
    .map(({ text, address }) =>
      address ? `${markTag(`<a href="${escapeHref(address)}">`)}${text}${markTag("</a>")}` : text,
    )
    .join("");

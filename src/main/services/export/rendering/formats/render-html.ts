import { escapeHref } from "../../transform/escape-xml.ts";
import { escapeAroundTags, markTag } from "../../transform/marked-tags.ts";
import { documentTitle } from "../document-title.ts";
import { type ExportedTree, textOf } from "../exported-tree.ts";
import { rowsToShow } from "../rows-to-show.ts";
import type { TextOutput } from "../text-file.ts";
import { isWebAddress } from "../write-details.ts";
import { escapeHtml } from "./escape-html.ts";

/** A page with the root as its heading and everything else in nested lists. */
export function renderHtml(tree: ExportedTree, output: TextOutput): void {
  output.write(`<!DOCTYPE html>
<html lang="en">
<head>
  <meta charset="UTF-8">
  <title>${escapeHtml(documentTitle(tree.root))}</title>
  <style>
    body { font-family: system-ui; max-width: 800px; margin: 2em auto; padding: 0 1em; }
    ul { list-style-type: disc; }
    li { white-space: pre-wrap; }
    .depth-0 { font-size: 1.5em; font-weight: bold; }
  </style>
</head>
<body>
`);
  let level = 0;
  const moveTo = (depth: number) => {
    for (; level > depth; level--) output.write("</ul>\n");
    for (; level < depth; level++) output.write("<ul>\n");
  };
  for (const row of rowsToShow(tree, (lines) => lines.map(linkAddress).join("\n"))) {
    moveTo(row.depth);
    const text = escapeAroundTags(textOf(row), escapeHtml);
    output.write(row.depth === 0 ? `<h1 class="depth-0">${text}</h1>\n` : `<li>${text}</li>\n`);
  }
  moveTo(0);
  output.write("</body>\n</html>");
}

function linkAddress(line: string): string {
  return isWebAddress(line) ? `${markTag(`<a href="${escapeHref(line)}">`)}${line}${markTag("</a>")}` : line;
}

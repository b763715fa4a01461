import type { Nodes } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { expect, it } from "vitest";
import type { DocumentRow } from "../../working-database/rows.ts";
import { MarkdownWriter } from "./markdown-writer.ts";
import { OutlineWriter } from "./outline-writer.ts";

const QUOTE = '{"blockType":"blockquote"}';

/** What Markdown makes of blocks at these depths: the kinds of nodes down to each text. */
function write(
  rows: readonly (readonly [depth: number, text: string, metadata?: string])[],
  isOutline = false,
) {
  let text = "";
  const document = new MarkdownWriter({
    write: (piece) => {
      text += piece;
    },
  });
  const outline = new OutlineWriter(document, 1, isOutline);
  for (const [depth, content, metadata = null] of rows) {
    outline.add({ depth, content, metadata, transformed_content: content } as DocumentRow);
  }
  outline.end();
  const paths: string[] = [];
  const visit = (node: Nodes, above: readonly string[]) => {
    const path = node.type === "text" ? above : [...above, node.type];
    if ("value" in node) paths.push(`${path.join("/")} ${node.value}`);
    else if ("children" in node) for (const child of node.children) visit(child, path);
  };
  for (const node of fromMarkdown(text).children) visit(node, []);
  return paths;
}

it("keeps deep text from becoming code, and one text from running into the next", () => {
  const rows = [1, 2, 3, 4, 5].map((depth) => [depth, `t${depth}`] as const);
  expect(write(rows)).toEqual(rows.map(([, text]) => `paragraph ${text}`));
});

it("keeps the levels of outlines, whatever their items hold", () => {
  const rows = [
    [1, "a"],
    [2, "b\n```\nx\n```"],
    [3, "c"],
    [1, "d"],
  ] as const;
  expect(write(rows, true)).toEqual([
    "list/listItem/paragraph a",
    "list/listItem/list/listItem/paragraph b",
    "list/listItem/list/listItem/code x",
    "list/listItem/list/listItem/list/listItem/paragraph c",
    "list/listItem/paragraph d",
  ]);
});

it("nests the items of a document as their blanks tell", () => {
  const rows = ["1. a", "2. b", "  1. c\n     more", "    - d", "3. e", "text", "  - f"];
  expect(write(rows.map((text) => [1, text]))).toEqual([
    "list/listItem/paragraph a",
    "list/listItem/paragraph b",
    "list/listItem/list/listItem/paragraph c\nmore",
    "list/listItem/list/listItem/list/listItem/paragraph d",
    "list/listItem/paragraph e",
    "paragraph text",
    "list/listItem/paragraph f",
  ]);
});

it("puts text into the item or the quotation that it belongs to, once", () => {
  const rows = [
    [1, "10. a"],
    [2, "b"],
    [2, "- c"],
    [1, "q r", QUOTE],
    [2, "q"],
    [2, "r"],
    [1, "s"],
    [1, "> t", QUOTE],
  ] as const;
  expect(write(rows)).toEqual([
    "list/listItem/paragraph a",
    "list/listItem/paragraph b",
    "list/listItem/list/listItem/paragraph c",
    "blockquote/paragraph q",
    "blockquote/paragraph r",
    "paragraph s",
    "blockquote/paragraph t",
  ]);
});

it("keeps lists nested whose items all lie directly in a message", () => {
  const at = (length: number) => JSON.stringify({ idPath: Array(length).fill("x") });
  const rows = [
    [2, "- a", at(2)],
    [2, "- b", at(3)],
    [2, "c", at(4)],
    [2, "- d", at(2)],
    [2, "e", at(2)],
  ] as const;
  expect(write(rows)).toEqual([
    "list/listItem/paragraph a",
    "list/listItem/list/listItem/paragraph b",
    "list/listItem/list/listItem/paragraph c",
    "list/listItem/paragraph d",
    "paragraph e",
  ]);
});

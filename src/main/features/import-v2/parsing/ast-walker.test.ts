/*
 * Tests the text and the ranges that ASTWalker makes of syntax trees. Markdown goes through the
 * real parser with the GFM extensions, while ENML and Claude trees are written by hand. The
 * transformers are registered once for the whole file, because the walker asks a shared registry
 * for them. walk shortens the annotations to strings in the order in which they were pushed, so
 * the cases check that order as well.
 */
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import { beforeAll, describe, expect, it, vi } from "vitest";
import { ASTWalker } from "./ast-walker.ts";
import type { SyntaxNode } from "./syntax-node.ts";
import { TransformerRegistry } from "./transformer-registry.ts";
import { Image_Object } from "./transformers/markdown/media-objects.ts";
import { Blockquote_Block, Fence_Block, Paragraph_Block } from "./transformers/markdown/text-blocks.ts";
import { Link_Mark, Strong_Mark } from "./transformers/markdown/text-marks.ts";

const M = "\uFFFC";

beforeAll(() => {
  // No transformer for thematicBreak is among these, so "***" below yields a marker and its token
  // but no record.
  TransformerRegistry.registerAll([
    Paragraph_Block,
    Blockquote_Block,
    Fence_Block,
    Strong_Mark,
    Link_Mark,
    Image_Object,
  ]);
});

function parse(markdown: string): SyntaxNode {
  return fromMarkdown(markdown, { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] });
}

/** The content, and each annotation as "type start..end". */
function walk(tree: SyntaxNode) {
  const { content, annotations } = new ASTWalker().walk(tree);
  // A parse token shows the reason it was made for and its place; its end is left out.
  const ranges = annotations.map(({ type, start, end, attributes }) =>
    type === "-atjson-parse-token" ? `${attributes.reason} ${start}` : `${type} ${start}..${end}`,
  );
  return { content, ranges };
}

const enml = (name: string, ...children: SyntaxNode[]) => ({ type: "enmlElement", name, children });
const enmlText = (value: string) => ({ type: "enmlText", value });

describe("ASTWalker", () => {
  // Tokens are pushed when a node opens and records when it closes, so inner ranges come before
  // outer ones. In the quote the two markers take 0 and 1, "b" is at 4, and the emoji counts as
  // two code units, which puts the end at 8. A marker character inside code is kept, while in
  // running text it becomes six characters.
  it.each([
    ["Hi", `${M}Hi`, ["paragraph_open 0", "-kestrune-paragraph 0..3"]],
    [
      "> a **b** 😀",
      `${M}${M}a b 😀`,
      [
        "blockquote_open 0",
        "paragraph_open 1",
        "-kestrune-strong 4..5",
        "-kestrune-paragraph 1..8",
        "-kestrune-blockquote 0..8",
      ],
    ],
    ["```\nab\uFFFC\n```", `${M}ab${M}`, ["code_open 0", "-kestrune-fence 0..4"]],
    ["a\uFFFC", `${M}a\\uFFFC`, ["paragraph_open 0", "-kestrune-paragraph 0..8"]],
    [
      "![a](u)",
      M + M,
      ["paragraph_open 0", "image_open 1", "-kestrune-media 1..2", "-kestrune-paragraph 0..2"],
    ],
    ["***", M, ["thematicBreak_open 0"]],
    ["<b>\n", "", []],
    ["", "", []],
  ])("walks the markdown %j", (markdown, content, ranges) => {
    expect(walk(parse(markdown))).toEqual({ content, ranges });
  });

  // White space collapses in ENML text unless a "pre" stands around it, at any distance. Names
  // match in any case, so "DIV" counts as a block.
  it.each([
    ["a text alone", { type: "text", value: "Hi" }, "Hi"],
    [
      "containers",
      {
        type: "claudeRoot",
        children: [{ type: "claudeMarkdownContent", children: [{ type: "text", value: "Hi" }] }],
      },
      "Hi",
    ],
    ["white space", enml("DIV", enmlText("a  b\n \u00A0")), `${M}a b `],
    ["a last line feed", enml("div", enmlText("a  \n b\n")), `${M}a b\n`],
    ["preformatted text", enml("pre", enml("b", enmlText("a  b"))), `${M}a  b`],
    ["a block that nothing annotates", { type: "claudeThinking", value: "Hm" }, `${M}Hm`],
    ["line breaks as objects", enml("en-note", enmlText("a"), enml("br"), enmlText("b")), `a${M}b`],
  ])("writes %s", (_, tree, content) => {
    expect(walk(tree).content).toBe(content);
  });

  it("tells the transformers which datastore the block belongs to", () => {
    // The walker writes the id into the nodes of the given tree itself, which is why the tree can
    // be inspected afterwards.
    const tree = parse("[a](b)") as SyntaxNode & { children: [{ data: object }] };
    new ASTWalker({ metadata: { datastoreId: "7" } }).walk(tree);
    expect(tree.children[0].data).toEqual({ datastoreId: "7" });
  });

  it("warns of an inline node without any text and goes on", () => {
    // The link still gets its record, with the empty range 1..1.
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    expect(walk(parse("[](b) c"))).toEqual({
      content: `${M} c`,
      ranges: ["paragraph_open 0", "-kestrune-link 1..1", "-kestrune-paragraph 0..3"],
    });
    expect(warn).toHaveBeenCalledWith("[ASTWalker] Leaf node link has no value property");
  });

  it("keeps the text of trees of any depth", () => {
    // Built and walked without recursion over the full depth, which would overflow the stack.
    let tree: SyntaxNode = fromMarkdown("deep");
    for (let depth = 0; depth < 100_000; depth++) tree = { type: "blockquote", children: [tree] };
    const { content, annotations } = new ASTWalker().walk({ type: "root", children: [tree, tree] });
    expect(content.replaceAll(M, "")).toBe("deepdeep");
    // 256 levels of quotes with a token and a record each make 512 per tree, so 1024 for both.
    expect(annotations.length).toBeLessThan(2000);
  });
});

/*
 * Checks how ContentParser picks a tree for a text, what it falls back to when parsing throws, and
 * which nodes its visitor reaches in several kinds of trees. Expected plain trees come from
 * PLAIN_TREE, which holds the whole text in one paragraph.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { ContentParser } from "./content-parser.ts";
import type { ParsedTree } from "./parsed-tree.ts";

// Takes back the spy on console.warn even when an expectation fails in the middle of a test.
afterEach(() => vi.restoreAllMocks());

const GFM = { format: "markdown", astType: "MDAST", flavor: "gfm", markdownPasses: [] } as const;
const PLAIN_TREE = (value: string) => ({
  type: "DomainAST",
  tool: "custom",
  ast: { type: "root", children: [{ type: "paragraph", children: [{ type: "text", value }] }] },
});

describe("the content parser", () => {
  it("chooses the tree by the data source, under any of its names", () => {
    const parse = (datasource: string) => ContentParser.parseByDatasource("# a", datasource);
    expect(parse("md")).toMatchObject({
      content: "# a",
      analysis: { astType: "MDAST", flavor: "gfm", confidence: 1, markers: [] },
      parsing: { type: "MDAST", ast: { children: [{ type: "heading" }] } },
    });
    expect(parse("filesystem").parsing).toMatchObject(PLAIN_TREE("# a"));
    expect(parse("never heard of").parsing).toMatchObject(PLAIN_TREE("# a"));
  });

  it("keeps a text that it can't parse as one paragraph", () => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    const failure = new Error("broken");
    const failingPass = () => {
      throw failure;
    };
    const result = ContentParser.parseWithConfig("*a*\n\nb", { ...GFM, markdownPasses: [failingPass] });
    // The analysis keeps the configured MDAST although the tree is a DomainAST, and the text stays
    // whole, with its asterisks and its blank line.
    expect(result).toMatchObject({ analysis: { astType: "MDAST" }, parsing: PLAIN_TREE("*a*\n\nb") });
    expect(warn).toHaveBeenCalledWith(
      "Failed to parse content as MDAST, falling back to DomainAST:",
      failure,
    );
  });

  // The XML row expects no entries for the texts "a" and "c", whereas the HTML row does list its
  // texts.
  it.each([
    ["HAST", "<p>a<b>c</b></p>", ["root", "element", "text", "element", "text"]],
    ["XMLAST", "<r>a<b/>c<d/></r>", ["xml", "r", "b", "d"]],
    ["DomainAST", "a", ["root", "paragraph", "text"]],
  ] as const)("visits all nodes of a tree of type %s", (astType, text, expected) => {
    const { parsing } = ContentParser.parseWithConfig(text, { ...GFM, astType });
    expect(typesIn(parsing)).toEqual(expected);
  });

  it("visits markdown inside a Claude tree as a tree of its own", () => {
    const markdown = { type: "claudeMarkdownContent", children: [{ type: "paragraph", children: [] }] };
    const ast = { type: "claudeRoot", children: [{ type: "claudeThinking" }, markdown] };
    // The "root" after claudeMarkdownContent is not in the input: the visitor supplies it around
    // the children of the markdown.
    expect(typesIn({ type: "ClaudeAST", ast, tool: "custom" })).toEqual([
      "claudeRoot",
      "claudeThinking",
      "claudeMarkdownContent",
      "root",
      "paragraph",
    ]);
  });
});

function typesIn(tree: ParsedTree): string[] {
  const types: string[] = [];
  // Nodes of an XML tree may have no type; the name of the DOM node then stands in for it.
  ContentParser.visit(tree, (node) => types.push(node.type ?? (node as unknown as Node).nodeName));
  return types;
}

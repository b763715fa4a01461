/*
 * Checks how thinking, artifact and tool call sections in Claude messages become nodes of their
 * own. Most cases go through ContentParser as a whole message would; one runs the thinking pass
 * alone, to see what it leaves of an HTML node. The last group tests the classification of
 * artifact types by itself.
 */
import { describe, expect, it } from "vitest";
import { ContentParser } from "../content-parser.ts";
import { classifyClaudeArtifact } from "./claude-artifact-pass.ts";
import { claudeThinkingPass } from "./claude-thinking-pass.ts";
import { parseMarkdown } from "./parse-markdown.ts";

const topNodes = (text: string) => ContentParser.parseByDatasource(text, "claude").parsing.ast.children;

describe("the sections of Claude messages", () => {
  // The asterisks stay in the value because the inside of a section is kept as written, not
  // parsed.
  it("are cut out of the text around them", () => {
    expect(topNodes("So <thinking>a *b*</thinking> it is")).toMatchObject([
      { children: [{ value: "So " }, { type: "claudeThinking", value: "a *b*" }, { value: " it is" }] },
    ]);
  });

  // Markdown alone would split this at the blank lines into several blocks; the section has to
  // join them again with its inner spacing unchanged.
  it("may hold blank lines and markdown", () => {
    const thoughts = "First\n\n- one\n\n    two";
    expect(topNodes(`<thinking>\n${thoughts}\n</thinking>\nAnswer`)).toMatchObject([
      { type: "claudeThinking", value: thoughts, data: { tagName: "thinking" } },
      { type: "paragraph", children: [{ value: "Answer" }] },
    ]);
  });

  // The last closing tag stands outside the code, but its opening tag is inside, so it must stay
  // text instead of ending a section.
  it("are code inside code", () => {
    const code = "<thinking>\nx\n</thinking>";
    expect(topNodes(`\`\`\`\n${code}\n\`\`\`\n\n\`<thinking>\` </thinking>`)).toMatchObject([
      { type: "code", value: code },
      { type: "paragraph", children: [{ type: "inlineCode" }, { value: " " }, { value: "</thinking>" }] },
    ]);
  });

  // The > in the title must not end the tag, and the <p> tags in the body are content. The short
  // attribute lang fills language.
  it("are artifacts with the attributes of their tag", () => {
    const tag = '<antArtifact id="a1" type="application/vnd.ant.react" lang="tsx" title="A > B">';
    expect(topNodes(`${tag}\n<p>\n\nx</p>\n</antArtifact>`)).toMatchObject([
      {
        type: "claudeArtifact",
        value: "<p>\n\nx</p>",
        data: {
          identifier: "a1",
          artifactType: "application/vnd.ant.react",
          language: "tsx",
          title: "A > B",
          hProperties: { className: ["claude-artifact", "claude-artifact-react"] },
        },
      },
    ]);
  });

  // All three notations, JSON, invoke elements and separate name and parameter tags, must give the
  // same data.
  it.each([
    '{"name": "search", "input": {"query": "x"}}',
    '<invoke name="search"><parameter name="query">x</parameter></invoke>',
    '<tool_name>search</tool_name><parameters>{"query": "x"}</parameters>',
  ])("are tool calls, written as %s", (body) => {
    const data = { toolName: "search", parameters: { query: "x" } };
    expect(topNodes(`Wait.\n\n<function_calls>\n${body}\n</function_calls>`)).toMatchObject([
      { type: "paragraph" },
      { type: "paragraph", children: [{ type: "claudeToolUse", children: [], data }] },
    ]);
  });

  // With no blank line after the closing tag, Markdown puts "Answer" into the same HTML node, so
  // the pass has to give it back as a paragraph. Its line break is still there at this stage.
  it("take nothing with them from an HTML node", () => {
    const text = "<thinking>\na\n</thinking>\nAnswer";
    const tree = parseMarkdown(text, "gfm", [claudeThinkingPass({ preserveRaw: true })]);
    expect(tree.children).toMatchObject([
      { type: "claudeThinking", value: "a", data: { raw: "<thinking>\na\n</thinking>" } },
      { type: "paragraph", children: [{ value: "\nAnswer" }] },
    ]);
  });
});

describe("the kind of an artifact", () => {
  // No type is "unknown", but a type that matches none of the kinds is "document".
  it.each([
    [undefined, "unknown"],
    ["text/html", "html"],
    ["image/svg+xml", "svg"],
    ["application/json", "document"],
  ])("of type %s is %s", (type, kind) => {
    expect(classifyClaudeArtifact(type)).toBe(kind);
  });
});

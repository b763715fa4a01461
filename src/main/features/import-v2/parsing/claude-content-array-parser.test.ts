/*
 * Pins the text and the offsets that ClaudeContentArrayParser yields for the parts of a message,
 * then the block that kestruneBlockParser builds from such parts. The first group goes through a
 * helper that shortens the types and makes the block markers visible, so that expected offsets can
 * be counted off in the string.
 */
import { describe, expect, it } from "vitest";
import { ClaudeContentArrayParser } from "./claude-content-array-parser.ts";
import { kestruneBlockParser } from "./parse-block.ts";

const text = (content: string) => ({ type: "text", text: content });

function parse(...parts: readonly unknown[]) {
  const { content, annotations } = new ClaudeContentArrayParser(parts).parse();
  const found = annotations.map(({ type, start, end, attributes }) => [
    type.replace("-kestrune-", ""),
    start,
    end,
    attributes,
  ]);
  // One character replaces one, so the offsets in found still fit the text shown.
  return { content: content.replaceAll("\uFFFC", "|"), found };
}

const token = (start: number, reason: string) => ["-atjson-parse-token", start, start + 1, { reason }];

describe("the parts of a message", () => {
  it("follow each other in one text", () => {
    // Counted off: marker at 0, "Hello " 1 to 7, "world" 7 to 12; marker at 12, "abc" 13 to 16;
    // marker at 16, "Hi" 17 to 19. The empty text leaves not even a marker. "strong" precedes
    // "paragraph" because an annotation is added once its node is closed.
    expect(
      parse(text("Hello **world**"), { type: "thinking", thinking: "abc" }, text(""), text("Hi")),
    ).toEqual({
      content: "|Hello world|abc|Hi",
      found: [
        token(0, "paragraph_open"),
        ["strong", 7, 12, {}],
        ["paragraph", 0, 12, {}],
        token(12, "thinking_open"),
        ["thinking_block", 12, 16, { fullContent: "abc", contentLength: 3 }],
        token(16, "paragraph_open"),
        ["paragraph", 16, 19, {}],
      ],
    });
  });

  it("keep what tools were given and gave back", () => {
    const knowledge = { type: "knowledge", title: "A", url: "u", text: "B", is_citable: true };
    const result = {
      type: "tool_result",
      name: "search",
      content: [text("ok"), knowledge, { type: "other" }],
    };
    // The token at 4 is listed before the one at 1, since a tool result adds its own token after
    // its contents. The item of type "other" leaves no trace.
    expect(parse({ type: "tool_use", input: {} }, result)).toEqual({
      content: "||ok|B",
      found: [
        token(0, "tool_use"),
        ["tool_use", 0, 1, { toolName: "unknown", inputJson: "{}" }],
        token(4, "knowledge"),
        ["citation_marker", 4, 6, { title: "A", url: "u", isCitable: true }],
        token(1, "tool_result"),
        ["tool_result", 1, 6, { toolName: "search", isError: false }],
      ],
    });
  });

  it.each([
    ["4. a", ["ordered_list", 0, 4, { ordered: true, start: 4 }]],
    ["```sql\nx\n```", ["fence", 0, 2, { info: "sql", language: "sql" }]],
    ["![a](u)", ["media", 1, 2, { src: "u", alt: "a" }]],
    ["one  \ntwo", ["paragraph", 0, 8, {}]],
  ])("hold markdown: %j", (markdown, annotation) => {
    expect(parse(text(markdown)).found).toContainEqual(annotation);
  });
});

describe("a block with all parts of its message", () => {
  const parseMessage = (sender: string) =>
    kestruneBlockParser("not read", "claude", {
      original: { content: [text("*a*")] },
      processed_data: { sender },
      component_entities: [
        { entity_type: "Image", source: "metadata", entity_properties: { file_name: "b" } },
      ],
    });

  it("is read from them, with its files behind them", () => {
    expect(parseMessage("assistant")).toMatchObject({
      text: "\uFFFCa\uFFFC",
      blocks: [{ type: "paragraph" }, { type: "media", attributes: { alt: "b" } }],
      marks: [{ type: "emphasis" }],
    });
  });

  it("is shown as a person typed it", () => {
    // toMatchObject compares the length of arrays too, so the empty marks prove that the asterisks
    // stayed text.
    expect(parseMessage("human")).toMatchObject({ text: "\uFFFC*a*\uFFFC", marks: [] });
  });
});

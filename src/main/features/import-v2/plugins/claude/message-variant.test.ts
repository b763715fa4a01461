/*
 * Checks how a Claude message gets its variant and how a turn is built from it. The first group
 * runs messages through the detector, lists all matching rules in one case, and compares the shape
 * tags of the extracted turn. The second group feeds one message with many kinds of entries
 * through the turn extraction and compares the resulting components and properties. Small builders
 * and constants supply the raw entries, so each row shows only what matters for its variant.
 */
import { describe, expect, it } from "vitest";
import { ClaudeMessageVariantDetector } from "./message-variant.ts";
import { message, type RawMessage, text } from "./testing/sample-export.ts";
import { extractClaudeTurnEntity } from "./turn-entity.ts";

/**
 * The type and the extra fields both land in input, where the detector looks for the type; without
 * a type the call can only count as an unknown artifact.
 */
const artifact = (type?: string, fields: object = {}) => ({
  type: "tool_use",
  name: "artifacts",
  input: { type, ...fields },
});
const tool = (name: string, fields: object = {}) => ({ type: "tool_use", name, ...fields });
const THINKING = { type: "thinking", thinking: "Hm" };
const BUDGET = { type: "token_budget" };
const FAILURE = { type: "tool_result", is_error: true };

describe("the variant of a message", () => {
  // Most rows hold entries that fit several rules, to pin down which one wins. An error beats an
  // HTML artifact by 85 to 60, while code beats React at an equal 60 because its rule is listed
  // first, although the React entry comes first in the message.
  it.each<[string, readonly unknown[], RawMessage?]>([
    ["empty-message", [text(" ")]],
    ["assistant-with-token-budget", [BUDGET, FAILURE]],
    ["assistant-with-errors", [FAILURE, artifact("text/html")]],
    [
      "assistant-code-artifact",
      [artifact("application/vnd.ant.react"), artifact("application/vnd.ant.code")],
    ],
    ["assistant-html-artifact", [THINKING, artifact("text/html")]],
    ["assistant-unknown-artifact", [THINKING, artifact()]],
    ["assistant-with-thinking-and-tools", [THINKING, tool("web_search")]],
    ["assistant-with-voice-note", [THINKING, { type: "voice_note", text: "So" }]],
    ["assistant-with-thinking", [THINKING, text("So")]],
    ["assistant-with-web-tools", [tool("web_search"), tool("execute_sql")]],
    ["assistant-with-database-tools", [tool("run", { integration_name: "Supabase" })]],
    ["assistant-with-notion-tools", [tool("notion-fetch")]],
    ["assistant-with-file-tools", [tool("google_drive_search")]],
    ["assistant-with-knowledge-tools", [tool("project_knowledge_search")]],
    ["assistant-plain-text", [text("So"), tool("make_coffee")]],
    [
      "user-with-documents",
      [],
      { sender: "human", attachments: [{ file_type: "application/pdf" }], files: [{ file_kind: "image" }] },
    ],
    ["user-with-images", [], { sender: "human", files: [{ file_kind: "image" }] }],
    ["user-plain-text", [text("Why?")], { sender: "human" }],
  ])("is %s", (variant, content, fields = {}) => {
    expect(ClaudeMessageVariantDetector.detect(message({ content, ...fields }))).toBe(variant);
  });

  // The order matters here: the first match is the one that detect returns, and the plain text
  // rule with priority 0 fits any assistant message.
  it("is chosen by priority among all that fit", () => {
    expect(
      ClaudeMessageVariantDetector.getAllMatches(message({ content: [THINKING, tool("web_search")] })),
    ).toEqual([
      { variant: "assistant-with-thinking-and-tools", priority: 55 },
      { variant: "assistant-with-web-tools", priority: 50 },
      { variant: "assistant-with-thinking", priority: 40 },
      { variant: "assistant-plain-text", priority: 0 },
    ]);
  });

  // Thinking beside a token budget expects no tag, though thinking alone gives one: the budget
  // rule outranks the thinking rule by 90 to 40.
  it.each([
    [[THINKING, text("So")], ["thinking"]],
    [[artifact("text/html")], ["artifacts"]],
    [[tool("web_search")], ["tool-use"]],
    [[THINKING, BUDGET], []],
  ])("gives its turn a shape: %#", (content, tags) => {
    const { shape } = extractClaudeTurnEntity(message({ content }), "c", 0);
    expect(shape).toEqual(["chat", "turn", "message", "assistant", ...tags]);
  });
});

describe("what a message holds besides its text", () => {
  it("is told with its place", () => {
    const python = { language: "python", content: "1", id: "a", title: "One", command: "create" };
    // Positions count from 0 over all entries. The link without a url at 4 gives no component, yet
    // the next link still reports position 6. The empty citation, the empty knowledge item and the
    // voice note without timestamps give none either.
    const content = [
      artifact("application/vnd.ant.code", python),
      artifact("application/vnd.ant.react"),
      { ...text("So"), citations: [{ details: { type: "web", url: "https://a.example/x" } }, {}] },
      { type: "tool_result", content: [{ type: "knowledge", title: "A", url: "https://a.example" }, {}] },
      { type: "rich_link" },
      { type: "table", content: [["1"]] },
      { type: "rich_link", url: "https://b.example" },
      {
        type: "voice_note",
        text: "So",
        start_timestamp: "2025-01-01T00:00:00Z",
        stop_timestamp: "2025-01-01T00:00:02Z",
      },
      { type: "voice_note", text: "No" },
    ];
    // The image yields no component, unlike the two other attachments. Only the first one has
    // extracted text, which the flag has_extracted_text must reflect.
    const attachments = [
      { file_name: "a.docx", file_type: "application/msword-document", extracted_content: "Text" },
      { file_name: "b.pdf", file_type: "application/pdf" },
      { file_type: "image/png" },
    ];
    const { component_entities, entity } = extractClaudeTurnEntity(message({ content, attachments }), "c", 3);
    // An array must match in length and order, so an extra component fails the test, while
    // properties not named here are ignored. Numbering starts at 000 for each kind, and the two
    // seconds between the voice timestamps become 2000 ms.
    expect(component_entities).toMatchObject([
      {
        component_id: "comp_snippet_000",
        entity_properties: { code: "1", language: "python", artifact_id: "a" },
      },
      {
        component_id: "comp_snippet_001",
        metadata: { entity_variant: "react-artifact" },
        position_in_content: 1,
      },
      {
        component_id: "comp_document_000",
        entity_properties: { has_extracted_text: true, extracted_text: "Text" },
      },
      { component_id: "comp_pdf_000", entity_properties: { has_extracted_text: false }, source: "metadata" },
      { component_id: "comp_voice_000", entity_properties: { voice_text: "So", duration_ms: 2000 } },
      { component_id: "comp_knowledge_000", entity_properties: { is_citable: true, position_in_content: 3 } },
      {
        component_id: "comp_citation_000",
        entity_properties: { url: "https://a.example/x", domain: "a.example" },
      },
      { component_id: "comp_table_000", entity_properties: { table_data: [["1"]] } },
      { component_id: "comp_link_000", entity_properties: { domain: "b.example" }, position_in_content: 6 },
    ]);
    // The React artifact names no language, but is expected to count as tsx. The turn index is the
    // 3 passed in above.
    expect(entity.properties).toMatchObject({
      has_code_blocks: true,
      code_languages: ["python", "tsx"],
      turn_index: 3,
      role: "assistant",
    });
  });
});

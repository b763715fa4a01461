/*
 * Checks three judgements about a ChatGPT message against tables: its variant, whether it is
 * displayed, and the block type under which it is stored. A row gives just the raw fields that
 * matter and `message` fills in the rest, so a row without a role is an assistant's message to
 * "all" with `end_turn` true and one blank text part. The first table puts two expectations on the
 * same fields, which ties the variant and the display rule together.
 */
import { expect, it } from "vitest";
import { getMessageBlockType, shouldDisplayMessage } from "./message-display.ts";
import { classifyChatGptMessage } from "./message-variant.ts";
import { message, type RawMessage } from "./testing/sample-export.ts";

const IMAGE = {
  content_type: "image_asset_pointer",
  asset_pointer: "sediment://file_1",
  metadata: { dalle: null },
};
/**
 * `parts` is null here, so a user message has to be recognised without reading its parts.
 */
const CONTEXT = { content_type: "user_editable_context", parts: null };
/**
 * The null ahead of the image makes the checks of parts step over a gap.
 */
const pictures = { content_type: "multimodal_text", parts: [null, IMAGE] };
/**
 * Neither part counts as content. With `end_turn: null` this is a placeholder, but with the
 * default `end_turn: true` it stays a plain assistant message.
 */
const empty = { content_type: "text", parts: ["", null] };

// Near misses stand beside the real cases: the flag "yes" isn't `true`, a single space isn't
// empty, and "python3" isn't a code tool. Running code is shown only in the row whose result has
// an image.
it.each<[string, boolean, RawMessage]>([
  ["user", true, { role: "user", content: "Hi" }],
  ["user", true, { role: "user", content: CONTEXT, metadata: { is_user_system_message: "yes" } }],
  [
    "user-system-message",
    false,
    { role: "user", content: CONTEXT, metadata: { is_user_system_message: true } },
  ],
  ["user-multimodal", true, { role: "user", content: pictures }],
  ["system", false, { role: "system" }],
  ["system-hidden", false, { role: "system", metadata: { is_visually_hidden_from_conversation: true } }],
  ["assistant", true, { content: "Hello" }],
  ["assistant", true, { content: empty }],
  ["assistant-placeholder", false, { content: empty, end_turn: null }],
  ["assistant", true, { content: " ", end_turn: false }],
  ["assistant-with-citations", true, { content: "```", metadata: { content_references: [{}] } }],
  ["assistant-with-code", true, { content: "Run\n```js\n1\n```" }],
  ["assistant-thinking", true, { metadata: { reasoning_status: "is_reasoning", search_queries: [] } }],
  [
    "assistant-search-reasoning",
    true,
    { metadata: { reasoning_status: "is_reasoning", search_queries: [{}] } },
  ],
  ["assistant-search-reasoning", false, { recipient: "web.run" }],
  ["assistant-dalle-request", false, { recipient: "dalle.text2im", content: "```" }],
  ["assistant-code-request", false, { recipient: "python" }],
  ["assistant-tool-call", false, { recipient: "python3" }],
  ["tool-web-search", false, { role: "tool", name: "web" }],
  ["tool-web-search-results", false, { role: "tool", name: "web.run", metadata: { citations: [{}] } }],
  ["tool-dalle-result", true, { role: "tool", name: "image_gen", content: pictures }],
  ["tool-code-execution", false, { role: "tool", name: "code_interpreter" }],
  [
    "tool-code-execution",
    true,
    {
      role: "tool",
      name: "python",
      metadata: { aggregate_result: { messages: [{ image_url: "file-service://file-1" }] } },
    },
  ],
  ["tool-file-search", false, { role: "tool", name: "myfiles_browser" }],
  ["tool-canvas", false, { role: "tool", name: "canmore.create_textdoc" }],
  ["tool-generic", false, { role: "tool" }],
  ["unknown", true, { role: "critic" }],
])("recognises %s (shown: %s) in %j", (variant, isShown, fields) => {
  expect(classifyChatGptMessage(message(fields))).toBe(variant);
  expect(shouldDisplayMessage(message(fields))).toBe(isShown);
});

// The first row has plain text content: for the block type the flag is enough, while the variant
// also asks for the content type `user_editable_context`.
it.each<[string, RawMessage]>([
  ["user_system_message", { role: "user", metadata: { is_user_system_message: true } }],
  ["user_text", { role: "user" }],
  ["assistant_response", {}],
  ["tool_browsing", { role: "tool", name: "web.run" }],
  ["tool_bio", { role: "tool", name: "bio" }],
  ["tool_unknown", { role: "tool" }],
])("shows a block as %s for %j", (blockType, fields) => {
  expect(getMessageBlockType(message(fields))).toBe(blockType);
});

import { expect, it } from "vitest";
import { classifyZipEntries } from "./classify-zip-entries.ts";

const CHATGPT = { mapping: {}, create_time: 1 };
const CLAUDE = { uuid: "a", chat_messages: [], created_at: "2024-01-01T00:00:00Z" };

it.each([
  [
    ["export/conversations.json", "a.md"],
    [CHATGPT, CHATGPT, "odd"],
    { pluginId: "chatgpt", confidence: 100 },
  ],
  [["conversations.json"], [CHATGPT, { mapping: {} }], { pluginId: "chatgpt", confidence: 93 }],
  [["conversations.json"], [CLAUDE, { chat_messages: [] }], { pluginId: "claude", confidence: 90 }],
  [["conversations.json"], [CLAUDE, { ...CLAUDE, mapping: {} }, CLAUDE], null],
  [["conversations.json", "notes/a.md"], [], null],
])("classifies %j by its content", async (names, content, expected) => {
  expect(await classifyZipEntries(names, () => content)).toEqual(expected);
});

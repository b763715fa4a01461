import { expect, it } from "vitest";
import type { LocalAiSensitiveTally } from "../local-ai/policy/summarize-allowlisted-fields.ts";
import { parseCodexTomlTopLevel, summarizeCodexConfig } from "./codex-config.ts";
import { createCodexJsonlConversationAccumulator } from "./codex-conversation-accumulator.ts";

const PATH = "sessions/2025/rollout-2025-03-04T05-06-07-019c.jsonl";

function read(records: readonly unknown[], modifiedAt: Date | null = null) {
  const accumulator = createCodexJsonlConversationAccumulator(PATH, modifiedAt);
  const turns = records.flatMap((value, index) => {
    const turn = accumulator.visit({ value, lineNumber: index + 1, sourcePath: "" });
    return turn ? [turn] : [];
  });
  const lines = turns.map(({ role, parts: [part] }) => [role, part!.type, part!.text, part!.toolName]);
  return { turns, lines, conversation: accumulator.finish(), skipped: accumulator.diagnostics.length };
}

const item = (payload: object) => ({ type: "response_item", payload });
const event = (type: string, fields = {}) => ({ type: "event_msg", payload: { type, ...fields } });
const message = (role: string, text: string) =>
  item({ type: "message", role, content: [{ type: "input_text", text }] });

it("tells what was said, thought and done, each of it once", () => {
  const { lines, skipped } = read([
    { type: "session_meta", payload: { id: "s1" } },
    message("developer", "Be short"),
    message("user", "<environment_context>\n  <cwd>/a</cwd>\n</environment_context>"),
    message("user", "List the files"),
    event("user_message", { message: "List the files" }),
    event("token_count", { info: null }),
    item({ type: "reasoning", summary: [{ type: "summary_text", text: "Easy" }], encrypted_content: "x" }),
    item({ type: "function_call", name: "shell", call_id: "1", arguments: '{"cmd":"ls"}' }),
    item({ type: "function_call_output", call_id: "1", output: "a.txt" }),
    item({ type: "web_search_call", action: { type: "search", query: "ls", queries: ["ls"] } }),
    event("agent_message", { message: "There is one" }),
    message("assistant", "There is one"),
    item({ type: "web_search_call", status: "completed" }),
    event("error", { message: "No more credits" }),
  ]);
  expect(lines).toEqual([
    ["system", "text", "Be short", undefined],
    ["system", "text", "<environment_context>\n  <cwd>/a</cwd>\n</environment_context>", undefined],
    ["user", "text", "List the files", undefined],
    ["assistant", "thinking", "Easy", undefined],
    ["tool", "tool_use", '{"cmd":"ls"}', "shell"],
    ["tool", "tool_result", "a.txt", "shell"],
    ["tool", "tool_use", "ls", "web_search"],
    ["assistant", "text", "There is one", undefined],
    ["lifecycle", "lifecycle", "No more credits", undefined],
  ]);
  expect(skipped).toBe(1);
});

it("reads a log that holds only events, and counts pictures", () => {
  const picture = { type: "input_image", image_url: "data:image/png;base64,AAAA" };
  const { lines, turns } = read([
    event("user_message", { message: "<app-context>/a</app-context>" }),
    event("user_message", { message: "Look", images: [picture, { ...picture }] }),
    event("agent_message", { message: "Nice" }),
  ]);
  expect(lines).toEqual([
    ["system", "text", "<app-context>/a</app-context>", undefined],
    ["user", "text", "Look\n[Image]\n[Image]", undefined],
    ["assistant", "text", "Nice", undefined],
  ]);
  expect(turns[1]!.metadata).toEqual({ imageCount: 2 });
});

it("calls a conversation as its header does, or after its first question", () => {
  const long = "word ".repeat(30);
  expect(
    read([message("user", "# AGENTS.md instructions for /a"), message("user", long)]).conversation.title,
  ).toBe(`${"word ".repeat(16).trim()}...`);
  const named = [
    { type: "session_meta", payload: { id: "s1", title: "One" } },
    { type: "session_meta", timestamp: "2025-01-02T00:00:00Z", payload: { title: "Two" } },
  ];
  expect(read(named).conversation).toMatchObject({ sourceConversationId: "s1", title: "Two" });
  expect(read([], new Date(5)).conversation).toMatchObject({
    sourceConversationId: expect.stringMatching(/^path-\w+$/),
    title: "Codex session 2025-03-04 05:06",
    createdAt: new Date(5),
    turnCount: 0,
  });
});

it("calls a conversation as the person has renamed it, else after the request and not what the editor puts before it", () => {
  const context = "# Context from my IDE setup:\n\n## Open tabs:\n- a.ts\n\n";
  const question = message("user", `${context}## My request for Codex:\nFix the tests\nand the docs`);
  const renamed = (name?: string) => event("thread_name_updated", { thread_id: "s1", thread_name: name });
  expect(read([question]).conversation.title).toBe("Fix the tests");
  const { conversation, lines } = read([
    { type: "session_meta", payload: { id: "s1", title: "One" } },
    renamed("Tests"),
    question,
    renamed("Holiday plans"),
    renamed(),
  ]);
  expect(conversation.title).toBe("Holiday plans");
  expect(lines).toEqual([["user", "text", expect.stringContaining("Open tabs"), undefined]]);
  expect(
    read([message("user", context), message("user", "<image name=[Image #1]>\nWhy?")]).conversation.title,
  ).toBe("Why?");
});

it("tells apart what Codex puts before a session, and the HTML that a person sends", () => {
  const plugins = "<recommended_plugins>\n- maps\n</recommended_plugins>";
  const page = '<in-app-browser-context url="/a">\n<b>Ferries</b>\n</in-app-browser-context>';
  const { lines, conversation } = read([
    message("user", plugins),
    message("user", `${page}\n<environment_context>/a</environment_context>\n${plugins}`),
    message("user", `${page}\n<div>Why is this red?</div>`),
  ]);
  expect(lines.map(([role]) => role)).toEqual(["system", "system", "user"]);
  expect(conversation.title).toBe("<div>Why is this red?</div>");
  const place = "<environment_context>\n/a\n</environment_context> Which ferry?";
  const asked = [place, "<skill tree> Which one first?"].map((text) => message("user", text));
  expect(read(asked).lines.map(([role]) => role)).toEqual(["user", "user"]);
  const files = "# Files mentioned by the user:\n\n## rent.pdf: /a/rent.pdf\n\n## My request:\nSum it up";
  expect(read([message("user", files)]).conversation.title).toBe("Sum it up");
});

it("sums up the harmless settings of both forms", () => {
  const config = '# mine\nmodel = "gpt" # fast\napi_key = "x"\n[profiles.a]\nmodel = \'b\'\nother = 1';
  const tallies: LocalAiSensitiveTally[] = [];
  const path = (normalizedRelativePath: string) => ({ normalizedRelativePath });
  expect(summarizeCodexConfig(path("config.toml"), config, (tally) => tallies.push(tally))).toBe(
    "Config summary\nmodel: gpt\nmodel: b\nLeft out because they may be secret: 1 (api-key 1)",
  );
  expect(tallies).toEqual([{ total: 1, byCategory: [{ category: "api-key", count: 1 }] }]);
  const version = '{"latest_version": "1.2", "model": "gpt"}';
  expect(summarizeCodexConfig(path("version.json"), version)).toBe("Config summary\nlatest_version: 1.2");
  expect(summarizeCodexConfig(path("hooks.json"), "[nonsense")).toBe("Config summary");
  expect([...parseCodexTomlTopLevel("a = 1\r\na = 2\n[b]\nc = 3")]).toEqual([["a", "1"]]);
});

/*
 * Feeds hand-made log records through the accumulator and checks the turns, names, titles and
 * times that come out. The helper read() stands in for the importer: it visits the records in
 * order, then settles the queued turns, and finishes the conversation last. One further check
 * covers settings that don't parse.
 */
import { expect, it } from "vitest";
import { summarizeClaudeSettings } from "./claude-code-artifacts.ts";
import {
  claudeCodeFallbackTitle,
  createClaudeCodeJsonlConversationAccumulator,
} from "./claude-code-conversation-accumulator.ts";

/**
 * Lines count from 1, so a record at index 3 without an id of its own is named "line-4". The
 * folder "-srv-demo" in the path supplies the "demo" of the fallback title.
 */
function read(records: readonly unknown[], modifiedAt: Date | null = null) {
  const accumulator = createClaudeCodeJsonlConversationAccumulator("projects/-srv-demo/a.jsonl", modifiedAt);
  const turns = records.map((value, index) =>
    accumulator.visit({ value, lineNumber: index + 1, sourcePath: "" }),
  );
  // Queued turns can be settled only after all records were visited, since a later record may say
  // the same words and take them out of the queue.
  const left = turns.map((turn) => (turn?.isQueued ? accumulator.takeQueued(turn) : turn));
  return { turns: left, conversation: accumulator.finish(), skipped: accumulator.diagnostics.length };
}

/**
 * What is in more lands on the record, beside message and not inside it, which is where uuid,
 * timestamp and isSidechain are read.
 */
const said = (role: string, content: unknown, more = {}) => ({
  type: role,
  message: { role, content },
  ...more,
});

it("tells what the person, the assistant and its tools say", () => {
  const { turns } = read([
    said("user", "Hello"),
    said("assistant", [
      { type: "text", text: "Hi" },
      { type: "tool_use", id: "1", name: "Bash", input: { command: "ls", timeout: 5 } },
      { type: "thinking", thinking: "", text: "Hm" },
      { type: "server_tool_use" },
    ]),
    said("user", [
      {
        type: "tool_result",
        tool_use_id: "1",
        content: [{ type: "text", text: "a" }, { type: "image" }],
        is_error: "true",
      },
      { type: "tool_result", tool_use_id: "2", content: "b", is_error: true },
    ]),
    said("user", "Be short", { isMeta: true }),
    said("user", "<command-name>/clear</command-name>"),
    said("user", [{ type: "text", text: "<local-command-stdout>Cleared</local-command-stdout>" }]),
    said("user", "<system-reminder>Be short</system-reminder> Why?"),
    said("user", "<instructions>Sum it up</instructions>"),
    { type: "system", content: "Compacted" },
  ]);
  // The first result gets its tool name from the earlier call with id "1"; nothing called "2", so
  // that one has no name. The string "true" is no error, as only the boolean counts.
  // "<instructions>" stays with the user because its tag has neither hyphen nor underscore, and
  // the reminder does because words follow its closing tag.
  expect(turns.map((turn) => [turn?.role, turn?.parts])).toEqual([
    ["user", [{ type: "text", text: "Hello" }]],
    [
      "assistant",
      [
        { type: "text", text: "Hi" },
        { type: "tool_use", toolName: "Bash", sourcePartId: "1", text: "command: ls\ntimeout: 5" },
        { type: "thinking", text: "Hm" },
      ],
    ],
    [
      "tool",
      [
        { type: "tool_result", toolName: "Bash", sourcePartId: "1", text: "a\n[Image]", isError: false },
        { type: "tool_result", sourcePartId: "2", text: "b", isError: true },
      ],
    ],
    ["system", [{ type: "text", text: "Be short" }]],
    ["user", [{ type: "text", text: "<command-name>/clear</command-name>" }]],
    ["system", [{ type: "text", text: "<local-command-stdout>Cleared</local-command-stdout>" }]],
    ["user", [{ type: "text", text: "<system-reminder>Be short</system-reminder> Why?" }]],
    ["user", [{ type: "text", text: "<instructions>Sum it up</instructions>" }]],
    ["lifecycle", [{ type: "lifecycle", text: "Compacted" }]],
  ]);
});

it("has people say once what they typed while the assistant was working", () => {
  const queue = (content?: string, operation = "enqueue") => ({
    type: "queue-operation",
    operation,
    content,
  });
  const attach = (prompt: unknown) => ({
    type: "attachment",
    uuid: "u",
    attachment: { type: "queued_command", prompt },
  });
  // Words follow the closing tag here, so only the special case for task notifications makes this
  // a system turn.
  const notice = "<task-notification>Done</task-notification>\nRead /tmp/out";
  const { turns, conversation } = read([
    queue("Plant the bed"),
    said("user", "Plant the bed", { uuid: "a" }),
    queue("No roses"),
    queue("And tulips"),
    queue("/water twice"),
    queue("No"),
    queue(notice),
    queue(undefined, "dequeue"),
    attach([{ type: "text", text: "No roses" }]),
    said("user", "<command-name>/water</command-name><command-args>twice</command-args>", { uuid: "b" }),
    queue("And tulips", "popAll"),
  ]);
  // The attachment has the uuid "u" but keeps "line-3", the name under which its words waited.
  // "No" stays queued although "No roses" was read, because whole lines are compared. "/water
  // twice" is gone, since the tagged command reads the same once put back as typed. The popAll
  // record yields no turn, so "And tulips" remains.
  expect(
    turns.flatMap((turn) => (turn ? [[turn.sourceTurnId, turn.role, turn.parts[0]?.text]] : [])),
  ).toEqual([
    ["a", "user", "Plant the bed"],
    ["line-4", "user", "And tulips"],
    ["line-6", "user", "No"],
    ["line-7", "system", notice],
    ["line-3", "user", "No roses"],
    ["b", "user", expect.stringContaining("/water")],
  ]);
  // The three queued turns that were said later don't count a second time.
  expect(conversation).toMatchObject({ title: "Plant the bed", turnCount: 6 });
});

it("names each turn once, and passes over records that say nothing", () => {
  const { turns, conversation, skipped } = read([
    42,
    [1],
    { type: "summary", summary: "Chat" },
    { type: "user", message: "error", sessionId: "s1" },
    said("user", "a", { uuid: "u" }),
    said("user", "b", { uuid: "u", timestamp: "2025-01-02T00:00:00Z" }),
    said("user", "c", { uuid: "u:line-8" }),
    said("user", "d", { uuid: "u" }),
  ]);
  const ids = ["line-4", "u", "u:line-6", "u:line-8", "u:line-8:dup-2"];
  expect(turns.flatMap((turn) => turn?.sourceTurnId ?? [])).toEqual(ids);
  expect(skipped).toBe(3);
  // The title comes from a record whose message is a bare string. Only one record has a timestamp,
  // so both times are equal, and the turns without one don't pull them back to 1970.
  expect(conversation).toMatchObject({
    sourceConversationId: "s1",
    title: "error",
    turnCount: 5,
    createdAt: new Date("2025-01-02"),
    updatedAt: new Date("2025-01-02"),
  });
});

it("calls a conversation after what the person wanted, or where and when it was held", () => {
  const command = "<command-name>/do</command-name>\n<command-args>make tea</command-args>";
  expect(read([said("user", command)]).conversation.title).toBe("make tea");
  // A helper's task has the role "system", yet it still gives the title.
  const task = read([said("user", "Find the kettle", { isSidechain: true })]);
  expect([task.conversation.title, task.turns[0]?.role]).toEqual(["Find the kettle", "system"]);
  const day = new Date("2025-03-04T05:06:07Z");
  expect(read([], day).conversation).toMatchObject({ title: "demo — 2025-03-04", createdAt: day });
  // Without a project folder between "projects" and the file, the general label is used.
  expect(claudeCodeFallbackTitle("projects/a.jsonl", day)).toBe("Claude Code session — 2025-03-04");
  expect(claudeCodeFallbackTitle("projects/-a-b/c.jsonl", null)).toBe("b");
});

it("calls a conversation as the person has named it, else as the program has", () => {
  const named = (type: string, title: string) => ({
    type,
    sessionId: "s1",
    customTitle: title,
    aiTitle: title,
  });
  const records = [named("ai-title", "Tea"), said("user", "hey"), named("ai-title", "Making tea")];
  // The latest title from the program wins, even over what the user said.
  expect(read(records).conversation.title).toBe("Making tea");
  const byPerson = [named("custom-title", "Kettle"), named("custom-title", "Holiday plans")];
  // A name given by the person holds although titles from the program come after it.
  expect(read([...byPerson, ...records]).conversation.title).toBe("Holiday plans");
});

it("says where a person has shown a picture", () => {
  const picture = { type: "image", source: { type: "base64", data: "AAAA" } };
  const { turns, conversation } = read([
    said("user", [picture]),
    said("user", [picture, { type: "text", text: "What is this?" }]),
  ]);
  // The placeholder goes behind the text even where the picture came first.
  expect(turns.map((turn) => turn?.parts.map(({ text }) => text))).toEqual([
    ["[Image]"],
    ["What is this?", "[Image]"],
  ]);
  // The first turn has nothing but a placeholder, so the title comes from the second.
  expect(conversation.title).toBe("What is this?");
});

it("says of settings that can't be read only that", () => {
  expect(summarizeClaudeSettings("{")).toBe("Settings summary\nUnable to parse settings JSON");
});

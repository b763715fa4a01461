import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { ChatGPTPluginV2 } from "./chatgpt-plugin-v2.ts";
import { MAX_TURN_CHILD_BLOCKS } from "./message-blocks.ts";
import { rawConversation, rawMessage, writeExport } from "./testing/sample-export.ts";

async function importFiles(files: Readonly<Record<string, unknown>>, name = "") {
  const folder = tempFolder();
  writeExport(folder, files);
  const { context, logs, warnings } = await createPluginContext(folder);
  return { ...(await runPlugin(new ChatGPTPluginV2(), join(folder, name), context)), logs, warnings, folder };
}

const importMessages = (messages: Parameters<typeof rawConversation>[1]) =>
  importFiles({ "conversations.json": [rawConversation("c", messages)] });

describe("the forms of an export", () => {
  const conversations = (id: string) => [rawConversation(id, [{ role: "user", content: "Hi" }])];

  it("reads all files of an unpacked folder in their order, and the account", async () => {
    const { blocks, result, warnings, folder } = await importFiles({
      "conversations-010.json": conversations("third"),
      "conversations-002.json": conversations("second"),
      "conversations.json": conversations("first"),
      "user.json": { id: "u1", email: "", phone_number: "+1" },
      "export_manifest.json": {
        version: 1,
        logical_files: { "conversations.json": { sharded: true, shard_count: 4 } },
      },
    });
    expect(blocks.filter(({ container }) => container === null)).toMatchObject([
      { source_uid: "chatgpt_account_u1", content: "ChatGPT Account: u1", is_boundary: 1, is_entry: 0 },
      { source_uid: "first", content: "About first", is_boundary: 1, is_entry: 1 },
      { source_uid: "second" },
      { source_uid: "third" },
    ]);
    expect(result.metadata).toMatchObject({
      blockCount: 10,
      conversationsProcessed: 3,
      messagesProcessed: 3,
      hasManifest: true,
      sourceAnalysis: { totalConversations: 3, export: { shardCount: 3 } },
      sourceSchema: { version: "2.0.0", method: "manifest", compatible: true },
    });
    expect(result.sourceArchive).toMatchObject({ type: "directory", sourcePath: folder });
    expect(warnings).toMatchObject([
      { message: "The export is incomplete. It lacks 1 of 4 conversation files" },
    ]);
  });

  it("reads a single file of any name, and nothing beside it", async () => {
    const files = { "old chats.json": conversations("c"), "user.json": { id: "u1" } };
    const { blocks, result } = await importFiles(files, "old chats.json");
    expect(blocks).toHaveLength(3);
    expect(result).toMatchObject({
      metadata: { hasManifest: false, sourceSchema: { version: "1.0.0", method: "field-probe" } },
      sourceArchive: { type: "file", file: { name: "old chats.json" } },
      resources: { count: 0 },
    });
  });

  it("names the files beside the conversations that it can't read, unless they are empty", async () => {
    const chats = [{ messages: [{ text: "The ferry leaves at nine" }] }];
    const warn = async (groups: unknown, tasks: unknown) => {
      const files = { "conversations.json": [], "group_chats.json": groups, "codex.json": tasks };
      return (await importFiles(files)).warnings.map(({ message }) => message);
    };
    expect(await warn({ chats }, [{ title: "Mend it" }])).toEqual([
      "Group chats can’t be read yet (“group_chats.json”).",
      "Tasks given to Codex in the cloud can’t be read yet (“codex.json”).",
    ]);
    expect(await warn({ chats: { a: chats[0] } }, [])).toHaveLength(1);
    expect(await warn({ chats: [], more: false }, [])).toEqual([]);
  });

  it("does without companions that are damaged", async () => {
    const { result, logs } = await importFiles({
      "conversations.json": [],
      "user.json": "{",
      "export_manifest.json": { version: "2" },
    });
    expect(result.metadata).toMatchObject({ blockCount: 0, hasManifest: false });
    expect(logs).toEqual([
      "[ChatGPT] Failed to parse user.json",
      "[ChatGPT] export_manifest.json has unexpected structure",
      "[ChatGPT] No conversations found in export",
    ]);
  });

  it.each([
    [{ "notes.json": [] }, "Directory does not contain conversations.json or conversations-NNN.json files"],
    [
      { "conversations-001.json": conversations("c"), "conversations-002.json": '[{"id":"d","mapping":{' },
      "Failed to parse ChatGPT conversation shard conversations-002.json: The file breaks off in conversation 1.",
    ],
    [
      { "conversations.json": [{ id: "c", mapping: { root: { message: { id: "m" } } } }] },
      "shard conversations.json: Conversation 1 of the file can't be read. Please ask ChatGPT for the export again.",
    ],
    [{ "conversations.json": [{ uuid: "c", chat_messages: [] }] }, "This is an export of Claude."],
    [
      { "chats.json": '[{"id":"d","mapping":{' },
      '"chats.json" can\'t be imported. The file breaks off in conversation 1. Please ask ChatGPT for the export again.',
      "chats.json",
    ],
  ])("refuses a damaged export before any block is written: %#", async (files, reason, name = "") => {
    const folder = tempFolder();
    writeExport(folder, files);
    const { context } = await createPluginContext(folder);
    await expect(runPlugin(new ChatGPTPluginV2(), join(folder, name), context)).rejects.toThrow(reason);
    expect(await context.tempDb.getNewStateCount()).toBe(0);
  });
});

describe("a conversation", () => {
  it("keeps messages that have no id, no role, or the id of another one", async () => {
    const { blocks } = await importMessages([
      { content: "one" },
      { id: "", content: "two" },
      { id: "c-m0", content: "three" },
      { author: {}, content: "four" },
    ]);
    const ofMessages = blocks.filter(({ container }) => container === "c");
    expect(ofMessages.map(({ source_uid, content }) => [source_uid, content])).toEqual([
      ["c-m0", "one"],
      ["c-1", "two"],
      ["c-2", "three"],
      ["c-m3", "four"],
    ]);
  });

  it("may be named by its second id", async () => {
    const { id: conversation_id, ...conversation } = rawConversation("c", [{}]);
    const { find } = await importFiles({ "conversations.json": [{ conversation_id, ...conversation }] });
    expect(find("c-m0")?.container).toBe("c");
  });

  const node = (id: string, parent: string | null, children: string[], create_time: number | null) => [
    id,
    { parent, children, message: rawMessage({ id, content: id, create_time }) },
  ];

  it("holds the answers of all branches by their time, but none before its question", async () => {
    const mapping = Object.fromEntries([
      node("question", null, ["new answer", "old answer", "gone"], 5),
      node("old answer", "question", ["undated"], 6),
      node("new answer", "question", ["old answer"], 7.5),
      node("undated", "old answer", ["question"], null),
      node("early", "new answer", [], 2),
      node("circle", "circle", ["circle"], 1),
    ]);
    const { blocks, find } = await importFiles({ "conversations.json": [{ id: "c", mapping }] });
    const turns = blocks.filter(({ container }) => container === "c");
    const read = turns.map(({ source_uid, sequence, ctime, metadata }) => [
      source_uid,
      sequence,
      ctime,
      metadata.original.parent,
    ]);
    expect(read).toEqual([
      ["circle", 0, 1000, undefined],
      ["question", 1, 5000, undefined],
      ["old answer", 2, 6000, undefined],
      ["undated", 3, 0, undefined],
      ["new answer", 4, 7500, "question"],
      ["early", 5, 2000, undefined],
    ]);
    expect(find("c")).toMatchObject({
      content: "Untitled Conversation",
      metadata: { entity: { properties: { turn_count: 6 } } },
    });
  });

  const QUESTION = "question";
  const ANSWER = "answer";
  const NEXT = "next";
  const OTHER_ANSWER = "other answer";
  it.each([
    {
      links: "parents",
      nodes: [
        node(QUESTION, null, [], 5),
        node(ANSWER, QUESTION, [], null),
        node(NEXT, ANSWER, [], 6),
        node(OTHER_ANSWER, QUESTION, [], 7),
      ],
      branch: QUESTION,
    },
    {
      links: "children",
      nodes: [
        node(ANSWER, null, [NEXT], null),
        node(QUESTION, null, [ANSWER, OTHER_ANSWER], 5),
        node(NEXT, null, [], 6),
        node(OTHER_ANSWER, null, [], 7),
      ],
      branch: QUESTION,
    },
    {
      links: "times",
      nodes: [
        node(OTHER_ANSWER, null, [], 8),
        ...[QUESTION, ANSWER, NEXT].map((id, index) => node(id, null, [], 5 + index)),
      ],
      branch: undefined,
    },
  ])("is whole where its messages tell only their $links", async ({ nodes, branch }) => {
    const mapping = Object.fromEntries(nodes);
    const { blocks } = await importFiles({ "conversations.json": [{ id: "c", mapping }] });
    const turns = blocks.filter(({ container }) => container === "c");
    expect(turns.map(({ source_uid, metadata }) => [source_uid, metadata.original.parent])).toEqual([
      ...[QUESTION, ANSWER, NEXT].map((id) => [id, undefined]),
      [OTHER_ANSWER, branch],
    ]);
  });

  it("lays the text of a turn under its first line, code and quotes in lists too", async () => {
    const content = `${"word ".repeat(50)}\n\n1. Do this:\n\n   \`\`\`js\n   if (a) {\n     b();\n   }\n   \`\`\`\n\n   > Mind **it**\n   >\n   > - now\n\n[1]: https://a.example\n`;
    const { blocks, find } = await importMessages([{ content }]);
    const turn = find("c-m0")!;
    expect(turn.content).toBe(`${"word ".repeat(40)}...`);
    expect(turn.metadata).toMatchObject({
      processed_data: { blockType: "assistant_turn", author_role: "assistant" },
      original: { id: "c-m0", status: "finished_successfully" },
    });
    expect(turn.metadata).not.toHaveProperty("component_entities");
    expect(turn.metadata).not.toHaveProperty("version");

    const children = blocks.filter(({ container }) => container === "c-m0");
    expect(children.map(({ sequence }) => sequence)).toEqual([...children.keys()]);
    expect(children.slice(1).map((child) => child.content)).toEqual([
      "1. Do this:",
      "```js\nif (a) {\n  b();\n}\n```",
      "Mind **it**\n\n- now",
      "[1]: https://a.example",
    ]);
    const code = children.find(({ metadata }) => metadata.blockType === "code");
    expect(code?.metadata).toMatchObject({
      shape: ["chat", "turn", "message", "assistant", "code"],
      processed_data: { blockType: "assistant_text", datasource: "chatgpt" },
    });
  });

  it("keeps reasoning, code, tool output and what was said aloud", async () => {
    const thoughts = [{ summary: "Planning", content: "First I look." }];
    const parts = [
      { content_type: "audio_transcription", text: "Hello aloud" },
      { content_type: "audio_asset_pointer" },
    ];
    const quote = {
      content_type: "tether_quote",
      url: "https://tea.example",
      title: "Tea",
      text: "It is hot.",
    };
    const { find, blocks } = await importMessages([
      { content: { content_type: "thoughts", thoughts }, metadata: { reasoning_status: "is_reasoning" } },
      { content: { content_type: "code", language: "python", text: "a = '```'" }, recipient: "python" },
      { role: "tool", name: "python", content: { content_type: "execution_output", text: "# 1" } },
      { role: "user", content: { content_type: "multimodal_text", parts } },
      { role: "tool", name: "web.run", metadata: { search_result_groups: [{ entries: [{}, {}] }] } },
      { end_turn: true },
      { role: "tool", name: "browser", content: quote },
    ]);
    const thinking = blocks.filter(({ container }) => container === "c-m0");
    expect(thinking.map(({ content }) => content)).toEqual(["Planning", "First I look."]);
    expect(find("c-m0")).toMatchObject({
      content: "Planning",
      is_boundary: 1,
      metadata: { shape: ["chat", "turn", "message", "assistant", "thinking"] },
    });
    expect([1, 2, 3, 4, 5, 6].map((index) => find(`c-m${index}`)?.content)).toEqual([
      "````python\na = '```'\n````",
      "```\n# 1\n```",
      "Hello aloud",
      "<web_search: 1_groups, 2_results>",
      "<assistant_message>",
      "Tea\n\nhttps://tea.example\n\nIt is hot.",
    ]);
  });

  it("shows what was written in the canvas as part of the answer, and leaves what it can't read as it is", async () => {
    const call = (text: string) => ({
      recipient: "canmore.create_textdoc",
      content: { content_type: "code", language: "json", text },
    });
    const cutOff = '{"name":"Speech","content":"Dear';
    const { find } = await importMessages([call(`${cutOff} guests"}`), call(cutOff)]);
    expect(find("c-m0")).toMatchObject({
      content: "**Speech**\n\nDear guests",
      metadata: { display_metadata: { shouldDisplay: true } },
    });
    expect(find("c-m1")).toMatchObject({
      content: `\`\`\`json\n${cutOff}\n\`\`\``,
      metadata: { display_metadata: { shouldDisplay: false } },
    });
  });

  it("says when it cuts an endless turn", async () => {
    const { blocks, warnings } = await importMessages([{ content: "#\n".repeat(MAX_TURN_CHILD_BLOCKS + 1) }]);
    expect(blocks).toHaveLength(MAX_TURN_CHILD_BLOCKS + 2);
    expect(warnings).toMatchObject([
      { code: "CHATGPT_TURN_TOO_MANY_BLOCKS", details: { messageId: "c-m0" } },
    ]);
  });
});

describe("what goes wrong on the way", () => {
  it("costs one conversation when only that is incomplete", async () => {
    const { result, warnings } = await importFiles({
      "conversations.json": [{ id: "a", title: "Trip" }, rawConversation("b", [{}])],
    });
    expect(result.metadata).toMatchObject({ conversationsProcessed: 1, errorsEncountered: 1 });
    expect(warnings).toMatchObject([{ message: "The conversation “Trip” could not be imported." }]);
  });

  it("ends the import when blocks can't be written or nobody wants them", async () => {
    const folder = tempFolder();
    const messages = Array.from({ length: 600 }, () => ({ role: "user", content: "Hi" }));
    writeExport(folder, {
      "conversations.json": [rawConversation("a", messages), rawConversation("b", [{}])],
    });
    const failing = await createPluginContext(folder);
    vi.spyOn(failing.context.tempDb, "insertNewStateBlocksBatch").mockRejectedValue(new Error("Disk full"));
    await expect(runPlugin(new ChatGPTPluginV2(), folder, failing.context)).rejects.toThrow("Disk full");

    const { context } = await createPluginContext(folder);
    const insert = context.tempDb.insertNewStateBlocksBatch.bind(context.tempDb);
    vi.spyOn(context.tempDb, "insertNewStateBlocksBatch").mockImplementation(async (rows) => {
      await insert(rows);
      context.cancellationToken.cancel("Enough");
    });
    await expect(runPlugin(new ChatGPTPluginV2(), folder, context)).rejects.toThrow("Enough");
  });
});

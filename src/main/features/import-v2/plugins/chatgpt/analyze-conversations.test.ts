/*
 * Checks the numbers gathered from ChatGPT exports, first for one file and then for several merged
 * into one. The `analyze` helper builds a raw conversation, passes it through the structure check
 * and analyzes it as a file of its own. Merge tests therefore work on real analyses and not on
 * handwritten ones. Most expectations match only part of the result, so further fields can be
 * added without touching them.
 */
import { describe, expect, it } from "vitest";
import { analyzeChatGptConversations } from "./analyze-conversations.ts";
import { assertConversationStructure, ExportManifestSchema } from "./export-records.ts";
import { mergeChatGptAnalyses } from "./merge-analyses.ts";
import { type RawMessage, rawConversation } from "./testing/sample-export.ts";

/**
 * In seconds, the unit of `create_time`.
 */
const DAY = 86_400;

/**
 * Each call stands for one file of 100 bytes, which is where the merged total of 300 comes from.
 */
function analyze(id: string, messages: readonly RawMessage[], fields: object = {}) {
  const conversation = assertConversationStructure(rawConversation(id, messages, fields), 1);
  return analyzeChatGptConversations([conversation], { fileSizeBytes: 100 });
}

/**
 * Touches many counters at once: an unfinished status, two citations, one group of search results
 * and a reasoning status. Among the parts, the string and the null must be passed over, and only
 * the two objects have a type to count.
 */
const SPEAKING_TOOL = {
  role: "tool",
  name: "web.run",
  status: "in_progress",
  metadata: {
    citations: [{}, {}],
    search_result_groups: [{ entries: [{}] }],
    reasoning_status: "is_reasoning",
  },
  content: {
    content_type: "multimodal_text",
    parts: ["a", null, { content_type: "image_asset_pointer" }, { content_type: "audio_transcription" }],
  },
};

describe("the numbers of an export", () => {
  it("count what its messages hold", async () => {
    // The role "constructor" is also a property that plain objects inherit, so a counter that
    // doesn't look for own keys would go wrong here. Its time of 0 still counts as a timestamp,
    // unlike the time of a conversation.
    const analysis = await analyze("a", [
      { role: "user" },
      SPEAKING_TOOL,
      { role: "constructor", create_time: 0 },
    ]);
    // Four nodes for three messages: one node carries no message and is counted as such.
    expect(analysis).toMatchObject({
      totalMessages: 3,
      totalMappingNodes: 4,
      conversationStructure: { nullMessageNodeCount: 1, maxBranchFactor: 1, sizeDistribution: { "1-10": 1 } },
      roleDistribution: { byRole: { user: 1, tool: 1, constructor: 1 }, toolAuthorNames: { "web.run": 1 } },
      toolUsage: { toolCounts: { "web.run": 1 }, toolCategories: { web: { count: 1, tools: ["web.run"] } } },
      resources: { contentPartRefs: { imageAssetPointerCount: 1, audioTranscriptionCount: 1 } },
      reasoning: { reasoningMessageCount: 1, conversationsWithReasoning: 1 },
      searchCitations: { messagesWithCitations: 1, totalCitationEntries: 2, messagesWithSearchResults: 1 },
      dataQuality: { incompleteMessageCount: 1, missingMessageTimestampCount: 0, emptyConversationCount: 0 },
    });
  });

  it("treat a time of 0 as none, and a conversation of empty nodes as empty", async () => {
    // Replaces the built mapping by a single node without a message, so there is a node to count
    // but nothing said.
    const mapping = { root: { message: null, parent: null } };
    const analysis = await analyze("a", [], { create_time: 0, mapping });
    expect(analysis).toMatchObject({
      temporal: { missingCreateTimeCount: 1, conversationsByYear: {}, earliestCreated: undefined },
      dataQuality: { emptyConversationCount: 1 },
      conversationStructure: { perConversationMessageCounts: [0] },
    });
  });

  it("sort the files of a manifest", async () => {
    // One path without a folder and one with an extension in capitals: they belong under "." and
    // under "png".
    const export_files = [
      { path: "conversations-001.json", size_bytes: 5 },
      { path: "user-1/cat.PNG", size_bytes: 2 },
    ];
    const manifest = ExportManifestSchema.parse({ version: 2, export_files });
    const analysis = await analyzeChatGptConversations([], { fileSizeBytes: 0, manifest });
    expect(analysis.export).toMatchObject({
      manifestFileCount: 2,
      manifestTotalBytes: 7,
      exportManifestVersion: 2,
    });
    expect(analysis.resources.manifestFiles).toMatchObject({
      byExtension: { json: { count: 1, bytes: 5 }, png: { count: 1, bytes: 2 } },
      byDirectory: { ".": { count: 1, bytes: 5 }, "user-1": { count: 1, bytes: 2 } },
    });
  });
});

describe("the numbers of several files", () => {
  it("become one", async () => {
    const tool = { role: "tool", name: "browser" };
    // Months count from 0, so this is 31 January 2024. Two days later is 2 February, which spreads
    // the conversations over two months.
    const start = Date.UTC(2024, 0, 31) / 1000;
    // The later conversation comes first, so the earliest date can't simply be taken from the
    // first file. The third has no creation time and must not disturb the dates.
    const merged = mergeChatGptAnalyses([
      await analyze("a", [SPEAKING_TOOL], { create_time: start + 2 * DAY, is_archived: true }),
      await analyze("b", [tool, SPEAKING_TOOL], { create_time: start, memory_scope: "global" }),
      await analyze("c", [{}, {}, {}], { create_time: null }),
    ]);
    // The files hold 1, 2 and 3 messages, hence the median of 2, which has to come from the joined
    // list. The web category adds one use of "browser" to two of "web.run" and names each tool
    // once.
    expect(merged).toMatchObject({
      version: 1,
      totalConversations: 3,
      export: { shardCount: 3, totalFileSizeBytes: 300, hasManifest: false },
      temporal: {
        earliestCreated: "2024-01-31T00:00:00.000Z",
        dateSpanDays: 2,
        conversationsByMonth: { "2024-01": 1, "2024-02": 1 },
      },
      conversationStructure: {
        perConversationMessageCounts: [1, 2, 3],
        messageCountStats: { median: 2, max: 3 },
        sizeDistribution: { "1-10": 3 },
        maxBranchFactor: 1,
      },
      toolUsage: { toolCategories: { web: { count: 3, tools: ["browser", "web.run"] } } },
      conversationMetadata: { archivedCount: 1, memoryScopes: { global: 1 } },
    });
  });

  it("need at least one file", async () => {
    expect(() => mergeChatGptAnalyses([])).toThrow("at least one analysis is required");
    const only = await analyze("a", []);
    // A single analysis is handed back as the same object, not as a copy.
    expect(mergeChatGptAnalyses([only])).toBe(only);
  });
});

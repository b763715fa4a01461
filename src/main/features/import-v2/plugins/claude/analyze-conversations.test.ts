import { describe, expect, it } from "vitest";
import { analyzeClaudeConversations } from "./analyze-conversations.ts";
import { readConversation, readMemory, readProject } from "./export-records.ts";
import { mergeClaudeAnalyses } from "./merge-analyses.ts";
import { isoTime, type RawMessage, rawConversation, text } from "./testing/sample-export.ts";

function analyze(messages: readonly RawMessage[], fields: RawMessage = {}, options: object = {}) {
  const conversation = readConversation(rawConversation("c", messages, fields), 1);
  return analyzeClaudeConversations([conversation], { fileSizeBytes: 100, ...options });
}

const ANSWER = {
  content: [
    { type: "thinking", thinking: "Hmm", cut_off: true },
    { ...text("So"), citations: [{ details: { type: "web" } }, {}] },
    { ...text("it is"), citations: [] },
    { type: "tool_use", name: "web_search", integration_name: "Web" },
    { type: "tool_use" },
    { type: "tool_result", is_error: true, content: [{ type: "knowledge" }, { type: "rag_reference" }] },
    { type: "tool_result" },
    { type: "voice_note" },
    { type: "token_budget" },
  ],
};

describe("the numbers of an export", () => {
  it("count what its messages hold", async () => {
    const question = { attachments: [{ file_size: 5, file_type: "txt" }, {}], files: [{}], content: [] };
    expect(await analyze([question, ANSWER], { summary: "", project: null })).toMatchObject({
      totalConversations: 1,
      totalMessages: 2,
      senderDistribution: { human: 1, assistant: 1 },
      export: { hasUserData: false, hasProjects: false, conversationFileCount: 1, totalFileSizeBytes: 100 },
      temporal: { earliestCreated: isoTime(0), conversationsByMonth: { "2025-03": 1 }, dateSpanDays: 0 },
      conversationStructure: { conversationsWithSummary: 0, conversationsWithProject: 0 },
      contentTypes: {
        topLevelTypes: { text: 2, tool_use: 2 },
        nestedTypes: { knowledge: 1, rag_reference: 1 },
        totalTopLevelBlocks: 9,
        totalNestedBlocks: 2,
      },
      toolUsage: {
        toolCounts: { web_search: 1, unknown: 1 },
        toolCategories: {
          web: { count: 1, tools: ["web_search"] },
          custom: { count: 1, tools: ["unknown"] },
        },
        totalToolUseBlocks: 2,
        totalToolResultBlocks: 2,
        toolErrorCount: 1,
      },
      thinking: { conversationsWithThinking: 1, cutOffCount: 1, totalThinkingChars: 3 },
      attachments: { totalAttachmentCount: 2, attachmentsByType: { txt: 1, unknown: 1 }, totalFileCount: 1 },
      integrations: { integrationCounts: { Web: 1 }, conversationsWithIntegrations: 1 },
      citations: { messagesWithCitations: 1, totalCitationEntries: 2, citationTypes: { web: 1 } },
      dataQuality: { messagesWithEmptyContent: 1, toolErrorCount: 1, voiceNoteCount: 1, tokenBudgetCount: 1 },
    });
  });

  it("are those of all its files together", async () => {
    const project = readProject({ is_private: true, archived_at: isoTime(0), docs: [{}, {}] }, 1);
    const memory = readMemory({ conversations_memory: "Rye", project_memories: { p: "" } });
    const merged = mergeClaudeAnalyses([
      await analyze([{}, ANSWER], {}, { projects: [project], memories: [memory] }),
      await analyze([ANSWER], { created_at: isoTime(2 * 24 * 60) }, { userData: {} }),
    ]);
    expect(merged).toMatchObject({
      export: { hasUserData: true, hasProjects: true, hasMemories: true, conversationFileCount: 2 },
      temporal: { dateSpanDays: 2 },
      conversationStructure: { perConversationMessageCounts: [2, 1], messageCountStats: { max: 2 } },
      toolUsage: { toolCategories: { web: { count: 2, tools: ["web_search"] } } },
      thinking: { perBlockThinkingLengths: [3, 3], thinkingLengthStats: { avg: 3 } },
      projects: { totalProjects: 1, totalDocuments: 2, privateProjectCount: 1, archivedProjectCount: 1 },
      memories: { hasConversationMemory: true, conversationMemoryLength: 3, projectMemoryCount: 1 },
    });
    expect(() => mergeClaudeAnalyses([])).toThrow("mergeClaudeAnalyses: at least one analysis is required");
  });
});

import type { DistributionStats } from "../../shared/distribution-stats.ts";
import type { Tally } from "../ai-conversations/tally.ts";
import type { TimeBounds } from "../ai-conversations/time-bounds.ts";
import type { ToolCategory } from "../ai-conversations/tool-categories.ts";

/** What an export holds, in numbers: what was imported is later compared with it. */
export interface ClaudeSourceAnalysis {
  version: 1;
  totalConversations: number;
  totalMessages: number;
  export: {
    hasUserData: boolean;
    hasProjects: boolean;
    hasMemories: boolean;
    conversationFileCount: number;
    totalFileSizeBytes: number;
  };
  temporal: TimeBounds & { dateSpanDays: number; conversationsByYear: Tally; conversationsByMonth: Tally };
  conversationStructure: {
    messageCountStats: DistributionStats;
    sizeDistribution: Tally;
    perConversationMessageCounts: number[];
    conversationsWithSummary: number;
    conversationsWithProject: number;
  };
  senderDistribution: Tally;
  contentTypes: {
    topLevelTypes: Tally;
    /** Of what tools gave back. */
    nestedTypes: Tally;
    totalTopLevelBlocks: number;
    totalNestedBlocks: number;
  };
  toolUsage: {
    toolCounts: Tally;
    toolCategories: Record<string, ToolCategory>;
    totalToolUseBlocks: number;
    totalToolResultBlocks: number;
    toolErrorCount: number;
  };
  thinking: {
    thinkingBlockCount: number;
    conversationsWithThinking: number;
    thinkingLengthStats: DistributionStats;
    perBlockThinkingLengths: number[];
    cutOffCount: number;
    totalThinkingChars: number;
  };
  attachments: {
    messagesWithAttachments: number;
    messagesWithFiles: number;
    totalAttachmentCount: number;
    totalFileCount: number;
    attachmentsByType: Tally;
    filesByType: Tally;
    totalAttachmentBytes: number;
    totalFileBytes: number;
  };
  integrations: { integrationCounts: Tally; conversationsWithIntegrations: number };
  citations: {
    /** Counts texts: a message may have several. */
    messagesWithCitations: number;
    totalCitationEntries: number;
    citationTypes: Tally;
    knowledgeBlockCount: number;
    ragReferenceCount: number;
  };
  projects: ProjectsAnalysis;
  memories: MemoriesAnalysis;
  dataQuality: {
    emptyConversationCount: number;
    messagesWithEmptyContent: number;
    toolErrorCount: number;
    voiceNoteCount: number;
    tokenBudgetCount: number;
  };
}

export interface ProjectsAnalysis {
  totalProjects: number;
  totalDocuments: number;
  starterProjectCount: number;
  privateProjectCount: number;
  projectsWithPromptTemplate: number;
  archivedProjectCount: number;
  docsPerProjectStats: DistributionStats;
  perProjectDocCounts: number[];
}

export interface MemoriesAnalysis {
  hasConversationMemory: boolean;
  conversationMemoryLength: number;
  projectMemoryCount: number;
}

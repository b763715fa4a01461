/*
 * Describes, purely as types, the figures gathered about a ChatGPT export, grouped by subject: its
 * files, times, structure, roles, models, contents, tools and the quality of its data. Nothing
 * here computes or checks them, so the code that fills them in must keep totals and breakdowns in
 * step. Optional fields stand for figures that may be unavailable.
 */
import type { DistributionStats } from "../../shared/distribution-stats.ts";
import type { Tally } from "../ai-conversations/tally.ts";
import type { TimeBounds } from "../ai-conversations/time-bounds.ts";
import type { ToolCategory } from "../ai-conversations/tool-categories.ts";

/**
 * The fields aren't readonly, so a count can be raised in place while files are gone through.
 */
export interface FileCounts {
  count: number;
  bytes: number;
}

export interface MissingFiles {
  imageCount: number;
  fileCount: number;
}

/** What an export holds, in numbers: what was imported is later compared with it. */
export interface ChatGptSourceAnalysis {
  /**
   * A literal type: the compiler accepts no other number, so a changed shape can be told apart by
   * a new one.
   */
  version: 1;
  totalConversations: number;
  /** Of all branches. */
  totalMessages: number;
  /**
   * A node may have no message, like the root of a conversation, so this can exceed
   * `totalMessages`.
   */
  totalMappingNodes: number;
  export: {
    shardCount: number;
    totalFileSizeBytes: number;
    hasManifest: boolean;
    hasUserData: boolean;
    manifestFileCount: number;
    manifestTotalBytes: number;
    /**
     * May be left out or set to undefined explicitly.
     */
    exportManifestVersion?: number | undefined;
  };
  temporal: TemporalAnalysis;
  conversationStructure: {
    messageCountStats: DistributionStats;
    sizeDistribution: Tally;
    nullMessageNodeCount: number;
    maxBranchFactor: number;
    /**
     * Bare numbers without ids: only their order could tie one to its conversation.
     */
    perConversationMessageCounts: number[];
  };
  roleDistribution: { byRole: Tally; toolAuthorNames: Tally };
  modelUsage: {
    conversationDefaultModels: Tally;
    messageModels: Tally;
    customGptCount: number;
    conversationTemplateIds: Tally;
  };
  contentTypes: { messageContentTypes: Tally; contentPartTypes: Tally };
  toolUsage: { toolCounts: Tally; toolCategories: Record<string, ToolCategory> };
  resources: {
    manifestFiles?: ManifestFiles | undefined;
    contentPartRefs: {
      imageAssetPointerCount: number;
      audioAssetPointerCount: number;
      audioTranscriptionCount: number;
      realtimeAudioVideoCount: number;
    };
    /** Known when the messages have been read. */
    missing?: MissingFiles;
  };
  reasoning: {
    reasoningMessageCount: number;
    reasoningEndedCount: number;
    thoughtsContentCount: number;
    reasoningRecapCount: number;
    conversationsWithReasoning: number;
  };
  searchCitations: {
    messagesWithCitations: number;
    messagesWithSearchResults: number;
    messagesWithContentReferences: number;
    totalCitationEntries: number;
    /** Others cite the user's own files. */
    webpageCitationCount: number;
  };
  dataQuality: {
    messageStatuses: Tally;
    missingMessageTimestampCount: number;
    emptyConversationCount: number;
    incompleteMessageCount: number;
  };
  conversationMetadata: {
    archivedCount: number;
    starredCount: number;
    doNotRememberCount: number;
    memoryScopes: Tally;
    withVoiceConfig: number;
    sharedConversationCount: number;
  };
}

export interface TemporalAnalysis extends TimeBounds {
  dateSpanDays: number;
  conversationsByYear: Tally;
  conversationsByMonth: Tally;
  /**
   * Counted apart from missing update times, as a conversation may lack one and have the other.
   */
  missingCreateTimeCount: number;
  missingUpdateTimeCount: number;
}

/**
 * The type doesn't force the two breakdowns to add up to the totals.
 */
export interface ManifestFiles {
  totalCount: number;
  totalBytes: number;
  byExtension: Record<string, FileCounts>;
  byDirectory: Record<string, FileCounts>;
}

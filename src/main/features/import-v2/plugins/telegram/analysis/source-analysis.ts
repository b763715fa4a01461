import type { DistributionStats } from "../../../shared/distribution-stats.ts";
import type { Tally } from "../../ai-conversations/tally.ts";

export type TelegramExportFormat = "account_export" | "single_chat_export" | "unknown";

/** What an export holds, in numbers: what was imported is later compared with it. */
export interface TelegramSourceAnalysis {
  version: 1;
  totalChats: number;
  totalMessages: number;
  totalContacts: number;
  export: {
    exportFormat: TelegramExportFormat;
    resultJsonSizeBytes: number;
    hasPersonalInfo: boolean;
    hasContacts: boolean;
    contactCount: number;
    hasSessions: boolean;
    profilePictureCount: number;
  };
  /** Times are as the export writes them, without a zone. */
  temporal: {
    earliestMessage?: string | undefined;
    latestMessage?: string | undefined;
    dateSpanDays: number;
    messagesByYear: Tally;
    messagesByMonth: Tally;
  };
  chatStructure: {
    byChatType: Tally;
    perChatMessageCounts: number[];
    messageCountStats: DistributionStats;
    sizeDistribution: Tally;
    perChatParticipantCounts: number[];
    participantCountStats: DistributionStats;
    emptyChatCount: number;
  };
  messageTypes: {
    byType: Tally;
    byMediaType: Tally;
    byMimeType: Tally;
    withPhoto: number;
    withFile: number;
    withSticker: number;
    withDuration: number;
  };
  authorship: {
    bySenderId: Tally;
    bySenderName: Tally;
    uniqueSenderCount: number;
    fromMeCount: number;
    fromOthersCount: number;
    missingSenderCount: number;
  };
  contentStructure: {
    plainTextCount: number;
    richTextCount: number;
    emptyTextCount: number;
    perMessageTextLengths: number[];
    textLengthStats: DistributionStats;
    textLengthDistribution: Tally;
    textEntityTypes: Tally;
    totalTextEntities: number;
  };
  media: {
    messagesWithMedia: number;
    totalPhotoBytes: number;
    photoSizeCount: number;
    totalFileBytes: number;
    fileSizeCount: number;
    withDimensions: number;
  };
  interactions: {
    replyCount: number;
    forwardCount: number;
    forwardSources: Tally;
    editedCount: number;
    editedByYear: Tally;
    messagesWithReactions: number;
    totalReactionEntries: number;
    reactionsByEmoji: Tally;
  };
  serviceMessages: {
    totalServiceMessages: number;
    byActionType: Tally;
    byChatType: Tally;
    phoneCallCount: number;
    groupCallCount: number;
    discardedCount: number;
    discardReasons: Tally;
  };
  dataQuality: {
    emptyMessageCount: number;
    missingSenderCount: number;
    missingDateCount: number;
    withInlineBotButtons: number;
    withLocationInfo: number;
    withSavedFrom: number;
    emptyChatCount: number;
  };
}

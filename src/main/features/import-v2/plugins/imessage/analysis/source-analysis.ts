/*
 * Describes the result of analyzing a Messages database, which is also the result of merging
 * several. It consists of sections that hold plain numbers, count maps and a few lists. The merge
 * treats fields by their kind: numbers and maps are added unless a function for the section
 * replaces them, so a new field that can't be summed needs handling there.
 */
import type { DistributionStats } from "../../../shared/distribution-stats.ts";

/**
 * Keys are strings even where they stand for numbers, such as years or style codes.
 */
export type CountMap = Readonly<Record<string, number>>;

export interface TopHandle {
  /** The address. */
  readonly handleId: string;
  readonly service: string;
  /**
   * Holds all messages of the handle in the analysis, also after a merge.
   */
  readonly messageCount: number;
}

/** What a database of Messages holds, whatever the import makes of it. Reports compare the two. */
export interface IMessageSourceAnalysis {
  readonly version: 1;
  readonly totalMessages: number;
  readonly totalChats: number;
  readonly totalHandles: number;
  readonly totalAttachments: number;
  readonly export: {
    readonly fileSizeBytes: number;
    /**
     * Several names joined by commas after a merge.
     */
    readonly fileName: string;
    readonly importMode: "backup" | "direct";
    /**
     * Messages, chats, handles and attachments together, without the join rows.
     */
    readonly totalDatabaseRows: number;
    readonly totalJoinRows: number;
  };
  readonly temporal: {
    /**
     * An ISO time in UTC, missing like the latest one when no message has a date.
     */
    readonly earliestMessage?: string;
    readonly latestMessage?: string;
    /**
     * Rounded to whole days, and 0 without dates.
     */
    readonly dateSpanDays: number;
    readonly messagesByYear: CountMap;
    readonly messagesByMonth: CountMap;
    readonly missingDateCount: number;
  };
  readonly conversationStructure: {
    /**
     * One number for each chat, with 0 for empty ones. The statistics and size buckets below are
     * computed from this list.
     */
    readonly perChatMessageCounts: readonly number[];
    readonly messageCountStats: DistributionStats;
    readonly sizeDistribution: CountMap;
    readonly chatStyleDistribution: CountMap;
    readonly participantCountDistribution: CountMap;
    readonly groupChatCount: number;
    readonly directChatCount: number;
    readonly namedChatCount: number;
  };
  readonly serviceDistribution: {
    readonly messagesByService: CountMap;
    readonly chatsByService: CountMap;
    readonly handlesByService: CountMap;
    readonly downgradedMessageCount: number;
  };
  readonly authorship: {
    readonly sentCount: number;
    readonly receivedCount: number;
    /**
     * Sent divided by received, to two decimals, or 0 when nothing was received.
     */
    readonly sentReceivedRatio: number;
    /**
     * In descending order of messages and limited in length, unlike the list of counts per handle.
     */
    readonly topHandles: readonly TopHandle[];
    readonly activeHandleCount: number;
    readonly perHandleMessageCounts: readonly number[];
  };
  readonly messageTypes: {
    /**
     * All messages but the tapbacks.
     */
    readonly regularMessageCount: number;
    readonly tapbackCount: number;
    readonly balloonBundleCount: number;
    readonly balloonBundleTypes: CountMap;
    readonly audioMessageCount: number;
    readonly systemMessageCount: number;
    readonly threadReplyCount: number;
    readonly effectMessageCount: number;
    readonly subjectMessageCount: number;
    readonly itemTypeDistribution: CountMap;
  };
  readonly attachments: {
    readonly totalAttachments: number;
    readonly byMimeType: CountMap;
    readonly byMimeCategory: CountMap;
    readonly byUtiType: CountMap;
    readonly totalSizeBytes: number;
    readonly avgSizeBytes: number;
    readonly maxSizeBytes: number;
    readonly stickerCount: number;
    /**
     * Includes attachments whose size is unknown.
     */
    readonly zeroSizeCount: number;
    readonly transferStateDistribution: CountMap;
    readonly availabilityDistribution: CountMap;
    readonly messagesWithAttachments: number;
    readonly nullMimeTypeCount: number;
  };
  readonly dataQuality: {
    readonly orphanMessageCount: number;
    readonly emptyChatCount: number;
    readonly orphanAttachmentCount: number;
    readonly unusedHandleCount: number;
    readonly errorMessageCount: number;
    readonly emptyMessageCount: number;
    readonly noContentMessageCount: number;
    readonly plainTextOnlyCount: number;
    readonly attributedBodyCount: number;
    readonly spamMessageCount: number;
    readonly corruptMessageCount: number;
    readonly editedMessageCount: number;
    readonly retractedMessageCount: number;
  };
  readonly imessageFeatures: {
    /**
     * The same number as tapbackCount among the message types. The map below may add up to less,
     * as it leaves out codes that resolve to nothing.
     */
    readonly totalTapbacks: number;
    readonly tapbackTypes: CountMap;
    readonly emojiTapbackCount: number;
    readonly readReceiptCount: number;
    readonly deliveryReceiptCount: number;
    readonly bothReadAndDeliveredCount: number;
    readonly effectTypes: CountMap;
    readonly invisibleInkCount: number;
    readonly groupTitleChangeCount: number;
    /**
     * Leaves out messages whose action type is 0 or missing.
     */
    readonly groupActionTypes: CountMap;
    readonly sosMessageCount: number;
    readonly criticalMessageCount: number;
    readonly satelliteMessageCount: number;
    readonly timeSensitiveMessageCount: number;
  };
}

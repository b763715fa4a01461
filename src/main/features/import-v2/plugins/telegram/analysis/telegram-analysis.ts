/*
 * Turns the messages of a Telegram export into one record of statistics. Messages pass through add
 * one by one, and collector functions write what they find into a shared, mutable set of counts
 * that lives as long as the instance. Once all messages are in, summarize joins these counts with
 * the facts of the chats, the rest of the export and the file size. The order matters, since the
 * owner's share and the text lengths can only be worked out from finished counts.
 */
import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import { TimeSpan } from "../../../shared/time-span.ts";
import { countUp, type Tally } from "../../ai-conversations/tally.ts";
import type { ChatFacts } from "../chat-facts.ts";
import type { TelegramMessage } from "../export-records.ts";
import {
  collectAuthorship,
  collectContentStructure,
  collectDataQuality,
  collectInteractions,
  collectMedia,
  collectMessageTypes,
  collectServiceMessages,
  collectTemporal,
} from "./collect-message-facts.ts";
import type { TelegramExportFormat, TelegramSourceAnalysis } from "./source-analysis.ts";
import { summarizeChatSizes, summarizeTextLengths } from "./summarize-sizes.ts";

/**
 * What summarize needs besides the counts. The facts must be complete by then, because message
 * counts and numbers of participants are read from them.
 */
export interface AnalyzedExport {
  /** All of it but the messages. */
  readonly outline: PlainRecord;
  readonly exportFormat: TelegramExportFormat;
  readonly fileSizeBytes: number;
  readonly chats: readonly { readonly type?: string | null | undefined; readonly facts: ChatFacts }[];
}

/** Counts what an export holds, message by message. */
export class TelegramAnalysis {
  /**
   * Nothing resets these, so an instance serves a single export: the messages of a second one
   * would be added to the first.
   */
  readonly #counts = startCounts();

  add(message: TelegramMessage): void {
    // Each collector gets its own section and changes it in place. A new collector needs a section
    // in startCounts as well as a call here.
    const counts = this.#counts;
    collectTemporal(counts.temporal, message);
    collectMessageTypes(counts.messageTypes, message);
    collectAuthorship(counts.authorship, message);
    collectContentStructure(counts.contentStructure, message);
    collectMedia(counts.media, message);
    collectInteractions(counts.interactions, message);
    collectServiceMessages(counts.serviceMessages, message);
    collectDataQuality(counts.dataQuality, message);
  }

  summarize({ outline, exportFormat, fileSizeBytes, chats }: AnalyzedExport): TelegramSourceAnalysis {
    // The sections named here are taken out because summarize adds to them or reads them. The
    // others, such as media and interactions, go out as they were collected.
    const { temporal, authorship, contentStructure, serviceMessages, dataQuality, ...counts } = this.#counts;
    const { personal_information: owner, contacts, sessions, profile_pictures: pictures } = outline;
    // Contacts that are missing or have no list count as 0, which also makes hasContacts false.
    const contactCount = isRecord(contacts) && Array.isArray(contacts.list) ? contacts.list.length : 0;
    const messageCounts = chats.map(({ facts }) => facts.messageCount);
    const emptyChatCount = messageCounts.filter((count) => count === 0).length;
    const byChatType: Tally = {};
    for (const { type, facts } of chats) {
      countUp(byChatType, type || "unknown");
      // Leaves chat types without service messages out of that tally. The one by chat type above
      // still counts every chat, with null and empty types under "unknown".
      if (facts.serviceMessageCount === 0) continue;
      // Unlike byChatType, this tally belongs to the shared counts, so summarize must run only
      // once per instance or the same chats would be added again.
      countUp(serviceMessages.byChatType, type || "unknown", facts.serviceMessageCount);
    }
    // The spread has to come first: it still carries the zero totals of startCounts, which the
    // keys after it replace.
    return {
      ...counts,
      version: 1,
      totalChats: chats.length,
      totalMessages: messageCounts.reduce((total, count) => total + count, 0),
      totalContacts: contactCount,
      export: {
        exportFormat,
        resultJsonSizeBytes: fileSizeBytes,
        hasPersonalInfo: owner != null,
        hasContacts: contactCount > 0,
        contactCount,
        hasSessions: sessions != null,
        profilePictureCount: Array.isArray(pictures) ? pictures.length : 0,
      },
      temporal: { ...temporal, dateSpanDays: spanOf(temporal).days },
      chatStructure: {
        byChatType,
        ...summarizeChatSizes(
          messageCounts,
          chats.map(({ facts }) => facts.participants.size),
        ),
        emptyChatCount,
      },
      authorship: {
        ...authorship,
        ...tellOwnerApart(authorship, isRecord(owner) ? owner.user_id : undefined),
        uniqueSenderCount: Object.keys(authorship.bySenderId).length,
      },
      contentStructure: {
        ...contentStructure,
        ...summarizeTextLengths(contentStructure.perMessageTextLengths),
      },
      serviceMessages,
      dataQuality: { ...dataQuality, emptyChatCount },
    };
  }
}

/**
 * Takes one or more temporal sections and widens a single span over all of their ends, so it gives
 * the length of one export as well as the range of several together.
 */
export const spanOf = (...spans: readonly TelegramSourceAnalysis["temporal"][]): TimeSpan =>
  spans.reduce(
    (span, { earliestMessage, latestMessage }) => span.add(earliestMessage).add(latestMessage),
    new TimeSpan(),
  );

/** Whose export it is may be known only after the messages. */
function tellOwnerApart({ bySenderId, fromOthersCount }: TelegramSourceAnalysis["authorship"], id: unknown) {
  // The owner's id is looked up bare and with its prefix: 42 adds up the messages under "42" and
  // "user42". Without an id there are no keys, so fromMeCount is 0 and fromOthersCount stays as
  // collected.
  const keys = id ? [String(id), `user${id}`] : [];
  const fromMeCount = keys.reduce((sum, key) => sum + (bySenderId[key] ?? 0), 0);
  // Relies on fromOthersCount still including the owner's messages: 10 of them with 4 under the
  // owner's keys become 4 and 6.
  return { fromMeCount, fromOthersCount: fromOthersCount - fromMeCount };
}

/**
 * A function and not a constant, because collectors change the nested objects and each analysis
 * needs its own. Totals, dateSpanDays, uniqueSenderCount and emptyChatCount stay 0 until summarize
 * writes the final values.
 */
const startCounts = (): Omit<TelegramSourceAnalysis, "export" | "chatStructure"> => ({
  version: 1,
  totalChats: 0,
  totalMessages: 0,
  totalContacts: 0,
  temporal: { dateSpanDays: 0, messagesByYear: {}, messagesByMonth: {} },
  messageTypes: {
    byType: {},
    byMediaType: {},
    byMimeType: {},
    withPhoto: 0,
    withFile: 0,
    withSticker: 0,
    withDuration: 0,
  },
  authorship: {
    bySenderId: {},
    bySenderName: {},
    uniqueSenderCount: 0,
    fromMeCount: 0,
    fromOthersCount: 0,
    missingSenderCount: 0,
  },
  contentStructure: {
    plainTextCount: 0,
    richTextCount: 0,
    emptyTextCount: 0,
    textEntityTypes: {},
    totalTextEntities: 0,
    ...summarizeTextLengths([]),
  },
  media: {
    messagesWithMedia: 0,
    totalPhotoBytes: 0,
    photoSizeCount: 0,
    totalFileBytes: 0,
    fileSizeCount: 0,
    withDimensions: 0,
  },
  interactions: {
    replyCount: 0,
    forwardCount: 0,
    forwardSources: {},
    editedCount: 0,
    editedByYear: {},
    messagesWithReactions: 0,
    totalReactionEntries: 0,
    reactionsByEmoji: {},
  },
  serviceMessages: {
    totalServiceMessages: 0,
    byActionType: {},
    byChatType: {},
    phoneCallCount: 0,
    groupCallCount: 0,
    discardedCount: 0,
    discardReasons: {},
  },
  dataQuality: {
    emptyMessageCount: 0,
    missingSenderCount: 0,
    missingDateCount: 0,
    withInlineBotButtons: 0,
    withLocationInfo: 0,
    withSavedFrom: 0,
    emptyChatCount: 0,
  },
});

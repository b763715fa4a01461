/*
 * Turns an open Messages database into one record of statistics. The figures on the message table
 * are read first, as one row of totals and as rows grouped by their rarely varying columns, and
 * most collectors pick what they need from these two results. Chats, handles and attachments are
 * tallied in memory instead. Each collector builds one section of the record and none depends on
 * another, but several send further queries, so the database must stay open until the analysis
 * returns. The helpers for ratios and averages are exported because a merge has to work them out
 * again from added totals.
 */
import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { getSizeBucket } from "../../../shared/vocabulary/size-bucket.ts";
import { classifyAttachmentAvailability } from "../attachments/attachment-scan.ts";
import { resolveReactionType } from "../blocks/reaction-codes.ts";
import { toUnixSeconds } from "../entities/messages-time.ts";
import type { AttachmentRow } from "../messages-rows.ts";
import type { MessagesDatabase } from "../source/messages-database.ts";
import {
  countBy,
  countKindsOfMessages,
  countMessages,
  type KindRow,
  type MessageCounts,
} from "./message-counts.ts";
import type { IMessageSourceAnalysis } from "./source-analysis.ts";

/**
 * What the caller must supply, since the database doesn't tell how large its file is, what it is
 * called or how it was reached.
 */
type Source = Pick<IMessageSourceAnalysis["export"], "fileSizeBytes" | "fileName" | "importMode">;
type Family<Name extends keyof IMessageSourceAnalysis> = IMessageSourceAnalysis[Name];

/**
 * The merge cuts its list at the same length, so a merged analysis never names more handles than a
 * single one.
 */
export const TOP_HANDLES_LIMIT = 20;
/**
 * Chats of any other style, or of none, count neither as group nor as direct, so the two counts
 * needn't add up to all chats. They still show in the distribution of styles.
 */
const GROUP_STYLE = 43;
const DIRECT_STYLE = 45;
const SECONDS_PER_DAY = 86_400;

/** The database itself counts the larger tables: to read them once more would take as long as the import. */
export function analyzeIMessageDatabase(database: MessagesDatabase, source: Source): IMessageSourceAnalysis {
  const { chats, handles } = database;
  const counts = countMessages(database);
  const kinds = countKindsOfMessages(database);
  const attachments = database.listAttachments();
  // Rows that only link two tables are summed apart from the rows that hold something, so they
  // don't raise totalDatabaseRows. Three messages, one chat and one handle without attachments
  // make 5 there, however many links they have.
  const joinTables = ["chat_message_join", "message_attachment_join", "chat_handle_join"] as const;
  return {
    version: 1,
    totalMessages: counts.total,
    totalChats: chats.length,
    totalHandles: handles.size,
    totalAttachments: attachments.length,
    export: {
      ...source,
      totalDatabaseRows: counts.total + chats.length + handles.size + attachments.length,
      totalJoinRows: joinTables.reduce((sum, table) => sum + database.count(table), 0),
    },
    temporal: collectTemporal(database, counts),
    conversationStructure: collectConversationStructure(database),
    serviceDistribution: collectServiceDistribution(database, counts, kinds),
    authorship: collectAuthorship(database, counts),
    messageTypes: collectMessageTypes(counts, kinds),
    attachments: collectAttachments(attachments, counts),
    dataQuality: collectDataQuality(database, counts),
    imessageFeatures: collectIMessageFeatures(counts, kinds),
  };
}

function collectTemporal(
  database: MessagesDatabase,
  { missingDateCount }: MessageCounts,
): Family<"temporal"> {
  // The rows are one per day, with the day as a number counted from the Unix epoch, so years and
  // months can be added up here without going through the messages.
  const days = database.countMessagesByDay();
  // Either end may be undefined when no message has a usable date. Its field is then left out, and
  // the span falls back to 0.
  const [earliest, latest] = database.findTimeSpan().map(toUnixSeconds);
  // Gives an ISO date in UTC, of which the first 4 characters are the year and the first 7 the
  // month: day 18687 becomes 2021-03-01, counted under "2021" and "2021-03".
  const dayOf = ({ day }: { day: number }) => new Date(day * SECONDS_PER_DAY * 1000).toISOString();
  // Hides the function of the same name at the end of the module, which takes grouped message rows
  // and not days.
  const countOf = ({ count }: { count: number }) => count;
  return {
    ...(earliest !== undefined && { earliestMessage: new Date(earliest * 1000).toISOString() }),
    ...(latest !== undefined && { latestMessage: new Date(latest * 1000).toISOString() }),
    dateSpanDays: Math.round(((latest ?? 0) - (earliest ?? 0)) / SECONDS_PER_DAY),
    messagesByYear: countBy(days, (row) => dayOf(row).slice(0, 4), countOf),
    messagesByMonth: countBy(days, (row) => dayOf(row).slice(0, 7), countOf),
    missingDateCount,
  };
}

function collectConversationStructure(database: MessagesDatabase): Family<"conversationStructure"> {
  const { chats } = database;
  const rowCounts = database.countJoinsByChat("chat_message_join");
  const peopleCounts = database.countJoinsByChat("chat_handle_join");
  // Follows the order of the chats. A chat that no message is joined to has no entry in the map
  // and must count as 0, or the statistics would pass over empty chats.
  const perChatMessageCounts = chats.map(({ chat_ROWID }) => rowCounts.get(chat_ROWID) ?? 0);
  return {
    perChatMessageCounts,
    messageCountStats: computeDistributionStats(perChatMessageCounts),
    sizeDistribution: countBy(perChatMessageCounts, getSizeBucket),
    chatStyleDistribution: countBy(chats, ({ style }) => style ?? 0),
    participantCountDistribution: countBy(chats, ({ chat_ROWID }) => peopleCounts.get(chat_ROWID) ?? 0),
    groupChatCount: chats.filter(({ style }) => style === GROUP_STYLE).length,
    directChatCount: chats.filter(({ style }) => style === DIRECT_STYLE).length,
    namedChatCount: chats.filter(({ display_name }) => display_name).length,
  };
}

function collectServiceDistribution(
  { chats, handles }: MessagesDatabase,
  { downgradedMessageCount }: MessageCounts,
  kinds: readonly KindRow[],
): Family<"serviceDistribution"> {
  // Grouped rows stand for many messages, so they are weighted by their count, while each chat and
  // handle counts as one. A null service is given a name here because countBy drops rows without a
  // key.
  return {
    messagesByService: countBy(kinds, ({ service }) => service ?? "unknown", countOf),
    chatsByService: countBy(chats, ({ service_name }) => service_name ?? "unknown"),
    handlesByService: countBy(handles.values(), ({ service }) => service ?? "unknown"),
    downgradedMessageCount,
  };
}

function collectAuthorship(
  database: MessagesDatabase,
  { total, sentCount }: MessageCounts,
): Family<"authorship"> {
  const handles = database.countMessagesByHandle();
  // Whatever isn't marked as sent counts as received, so the two always add up to the total.
  const receivedCount = total - sentCount;
  // Only topHandles is cut short. The number of active handles and the counts per handle cover all
  // rows, and toSorted leaves their order as the query gave it.
  return {
    sentCount,
    receivedCount,
    sentReceivedRatio: ratioOf(sentCount, receivedCount),
    topHandles: handles
      .toSorted((one, other) => other.count - one.count)
      .slice(0, TOP_HANDLES_LIMIT)
      .map(({ handle_id, count: messageCount }) => {
        // Messages may refer to a handle that has no row of its own. It keeps its place in the
        // list under a made-up id, such as "unknown-7" for handle 7.
        const handle = database.handles.get(handle_id);
        return {
          handleId: handle?.id ?? `unknown-${handle_id}`,
          service: handle?.service ?? "unknown",
          messageCount,
        };
      }),
    activeHandleCount: handles.length,
    perHandleMessageCounts: handles.map(({ count }) => count),
  };
}

/**
 * Rounds to two decimals: 1 sent and 3 received give 0.33. Without received messages the result is
 * 0, however many were sent, which avoids a division by zero.
 */
export const ratioOf = (sent: number, received: number): number =>
  received > 0 ? Math.round((sent / received) * 100) / 100 : 0;

function collectMessageTypes(counts: MessageCounts, kinds: readonly KindRow[]): Family<"messageTypes"> {
  const { total, tapbackCount, balloonBundleCount, audioMessageCount, systemMessageCount } = counts;
  const { threadReplyCount, effectMessageCount, subjectMessageCount } = counts;
  // The other counts overlap with the regular ones: a reply with a subject and an effect is in all
  // of them. Only tapbacks are taken out, so 10 messages with 3 tapbacks leave 7 regular ones.
  return {
    regularMessageCount: total - tapbackCount,
    tapbackCount,
    balloonBundleCount,
    balloonBundleTypes: countBy(kinds, ({ balloon_bundle_id }) => balloon_bundle_id, countOf),
    audioMessageCount,
    systemMessageCount,
    threadReplyCount,
    effectMessageCount,
    subjectMessageCount,
    itemTypeDistribution: countBy(kinds, ({ item_type }) => item_type ?? 0, countOf),
  };
}

function collectAttachments(
  rows: readonly AttachmentRow[],
  { messagesWithAttachments }: MessageCounts,
): Family<"attachments"> {
  // An unknown size becomes 0. Such an attachment adds nothing to the total, but it counts in
  // zeroSizeCount and lowers the average.
  const sizes = rows.map(({ total_bytes }) => total_bytes ?? 0);
  const totalSizeBytes = sizes.reduce((sum, size) => sum + size, 0);
  // Rows without a MIME type are missing from both MIME distributions, because countBy skips null
  // and empty keys. nullMimeTypeCount holds exactly those, the empty ones included.
  return {
    totalAttachments: rows.length,
    byMimeType: countBy(rows, ({ mime_type }) => mime_type),
    byMimeCategory: countBy(rows, ({ mime_type }) => mime_type && getMimeCategory(mime_type)),
    byUtiType: countBy(rows, ({ uti }) => uti),
    totalSizeBytes,
    avgSizeBytes: averageOf(totalSizeBytes, rows.length),
    maxSizeBytes: sizes.reduce((largest, size) => Math.max(largest, size), 0),
    stickerCount: rows.filter(({ is_sticker }) => is_sticker === 1).length,
    zeroSizeCount: sizes.filter((size) => size === 0).length,
    transferStateDistribution: countBy(rows, ({ transfer_state }) => transfer_state ?? 0),
    availabilityDistribution: countBy(rows, classifyAttachmentAvailability),
    messagesWithAttachments,
    nullMimeTypeCount: rows.filter(({ mime_type }) => !mime_type).length,
  };
}

/**
 * Rounds to two decimals, so 10 bytes in 3 files give 3.33. It gives 0 for no files, where the
 * division would yield NaN.
 */
export const averageOf = (sum: number, count: number): number =>
  count > 0 ? Math.round((sum / count) * 100) / 100 : 0;

/**
 * Takes what stands before the slash: "Image/JPEG" becomes "image". Splitting gives at least one
 * part even without a slash, so the first one always exists.
 */
const getMimeCategory = (mimeType: string): string => mimeType.split("/", 1)[0]!.toLowerCase();

function collectDataQuality(database: MessagesDatabase, counts: MessageCounts): Family<"dataQuality"> {
  const { errorMessageCount, emptyMessageCount, noContentMessageCount, plainTextOnlyCount } = counts;
  const { attributedBodyCount, spamMessageCount, corruptMessageCount } = counts;
  const { editedMessageCount, retractedMessageCount } = counts;
  // The spread brings in the counts of rows that lack a partner in another table. They need joins,
  // which the single pass over the messages doesn't do.
  return {
    ...database.countUnlinked(),
    errorMessageCount,
    emptyMessageCount,
    noContentMessageCount,
    plainTextOnlyCount,
    attributedBodyCount,
    spamMessageCount,
    corruptMessageCount,
    editedMessageCount,
    retractedMessageCount,
  };
}

function collectIMessageFeatures(
  counts: MessageCounts,
  kinds: readonly KindRow[],
): Family<"imessageFeatures"> {
  const { readReceiptCount, deliveryReceiptCount, bothReadAndDeliveredCount, invisibleInkCount } = counts;
  const { groupTitleChangeCount, sosMessageCount, criticalMessageCount } = counts;
  const { satelliteMessageCount, timeSensitiveMessageCount, tapbackCount, emojiTapbackCount } = counts;
  // A message without a code, or with code 0, is no tapback. It yields null or 0, which the caller
  // turns into null so that countBy leaves it out; a bare 0 would be counted under the key "0".
  const tapbackOf = ({ associated_message_type: code }: KindRow) => code && resolveReactionType(code);
  return {
    totalTapbacks: tapbackCount,
    tapbackTypes: countBy(kinds, (kind) => tapbackOf(kind) || null, countOf),
    emojiTapbackCount,
    readReceiptCount,
    deliveryReceiptCount,
    bothReadAndDeliveredCount,
    effectTypes: countBy(kinds, ({ expressive_send_style_id }) => expressive_send_style_id, countOf),
    invisibleInkCount,
    groupTitleChangeCount,
    groupActionTypes: countBy(kinds, ({ group_action_type }) => group_action_type || null, countOf),
    sosMessageCount,
    criticalMessageCount,
    satelliteMessageCount,
    timeSensitiveMessageCount,
  };
}

/**
 * The weight of a grouped row. Without it countBy would count the groups and not the messages in
 * them.
 */
const countOf = ({ count }: KindRow): number => count;

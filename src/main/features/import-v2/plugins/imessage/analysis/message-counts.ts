/*
 * Builds the two queries that count messages and the helper that adds up rows by key. One query
 * yields a single row with a number per condition, the other a row per combination of values,
 * which countBy then folds into a map for one column at a time.
 */
import type { MessagesDatabase } from "../source/messages-database.ts";
import type { CountMap } from "./source-analysis.ts";

/**
 * In SQL a comparison with NULL is not true, so this rejects NULL as well as the empty string.
 */
const isFilled = (column: string) => `${column} <> ''`;

/** What is counted of the messages: the name and its condition. */
const CONDITIONS = {
  missingDateCount: "date IS NULL OR date <= 0",
  downgradedMessageCount: "was_downgraded = 1",
  sentCount: "is_from_me = 1",
  tapbackCount: "associated_message_type <> 0",
  balloonBundleCount: isFilled("balloon_bundle_id"),
  audioMessageCount: "is_audio_message = 1",
  systemMessageCount: "is_system_message = 1",
  threadReplyCount: isFilled("thread_originator_guid"),
  effectMessageCount: isFilled("expressive_send_style_id"),
  subjectMessageCount: isFilled("subject"),
  messagesWithAttachments: "cache_has_attachments = 1",
  errorMessageCount: "error <> 0",
  emptyMessageCount: "is_empty = 1",
  noContentMessageCount: "attributedBody IS NULL AND COALESCE(text, '') = '' AND COALESCE(subject, '') = ''",
  plainTextOnlyCount: "attributedBody IS NULL AND text <> ''",
  attributedBodyCount: "attributedBody IS NOT NULL",
  spamMessageCount: "is_spam = 1",
  corruptMessageCount: "is_corrupt = 1",
  editedMessageCount: "date_edited > 0",
  retractedMessageCount: "date_retracted > 0",
  emojiTapbackCount: `associated_message_type <> 0 AND ${isFilled("associated_message_emoji")}`,
  readReceiptCount: "date_read > 0",
  deliveryReceiptCount: "date_delivered > 0",
  bothReadAndDeliveredCount: "date_read > 0 AND date_delivered > 0",
  invisibleInkCount: "was_detonated = 1",
  groupTitleChangeCount: isFilled("group_title"),
  sosMessageCount: "is_sos = 1",
  criticalMessageCount: "is_critical = 1",
  satelliteMessageCount: "is_pending_satellite_send = 1 OR sent_or_received_off_grid = 1",
  timeSensitiveMessageCount: "is_time_sensitive = 1",
} as const;

/**
 * Derived from the conditions, so a new condition becomes a field here and a column of the query
 * without further changes.
 */
export type MessageCounts = Readonly<Record<keyof typeof CONDITIONS | "total", number>>;

export interface KindRow {
  readonly service: string | null;
  readonly item_type: number | null;
  readonly associated_message_type: number | null;
  readonly balloon_bundle_id: string | null;
  readonly expressive_send_style_id: string | null;
  readonly group_action_type: number | null;
  readonly count: number;
}

/** All in one reading of the table, which is by far the largest. */
export function countMessages(database: Pick<MessagesDatabase, "all">): MessageCounts {
  // Each name becomes the alias of its column, which is why the row fits MessageCounts as it
  // comes. A condition that yields NULL doesn't count the message.
  const counts = Object.entries(CONDITIONS).map(
    ([name, condition]) => `COUNT(*) FILTER (WHERE ${condition}) AS ${name}`,
  );
  // An aggregate without GROUP BY returns exactly one row, even for an empty table, so the first
  // one is always there.
  return database.all<MessageCounts>(`SELECT COUNT(*) AS total, ${counts.join(", ")} FROM message`)[0]!;
}

/** The messages by all that has only a few values. */
export function countKindsOfMessages(database: Pick<MessagesDatabase, "all">): readonly KindRow[] {
  // The numbers refer to the first six selected columns, so the two lists must change together.
  // Messages with NULL in a column form a group of their own.
  return database.all<KindRow>(`
    SELECT service, item_type, associated_message_type, balloon_bundle_id, expressive_send_style_id,
      group_action_type, COUNT(*) AS count
    FROM message GROUP BY 1, 2, 3, 4, 5, 6`);
}

/** Adds up the rows by a key, or whatever counts in them. Rows without a key are left out. */
export function countBy<Row>(
  rows: Iterable<Row>,
  keyOf: (row: Row) => string | number | null | undefined,
  countOf: (row: Row) => number = () => 1,
): CountMap {
  const counts = new Map<string, number>();
  for (const row of rows) {
    const key = keyOf(row);
    // Zero is a key like any other and ends up as "0". Callers that don't want it must turn it
    // into null first.
    if (key === null || key === undefined || key === "") continue;
    // Two rows for "SMS" with counts of 3 and 2 give { SMS: 5 }.
    counts.set(String(key), (counts.get(String(key)) ?? 0) + countOf(row));
  }
  return Object.fromEntries(counts);
}

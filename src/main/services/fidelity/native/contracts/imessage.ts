import type { PlainRecord } from "../../../../../../shared/values.ts";
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { readDottedPath } from "../source-counts.ts";
import { category, evaluatorOf } from "./category.ts";
import { type CountRule, countSound, countsOf, firstOf, sumOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

const ALL_MESSAGES = firstOf("messageTypes.regularMessageCount", "totalMessages");

/** What is left of deleted chats belongs nowhere. */
const MESSAGES: CountRule = {
  sourcePaths: [...ALL_MESSAGES.sourcePaths, "dataQuality.orphanMessageCount"],
  sourceCount: (analysis) =>
    countSound(ALL_MESSAGES.sourceCount(analysis), countsOf(analysis)("dataQuality.orphanMessageCount")),
};

const AVAILABILITY = "attachments.availabilityDistribution";
const UNAVAILABLE = sumOf(
  ...["icloud_offloaded", "not_downloaded", "transfer_failed"].map((state) => `${AVAILABILITY}.${state}`),
);
const ALL_ATTACHMENTS = firstOf("totalAttachments", "attachments.totalAttachments");

/** Only what is on the computer can be imported. */
const ATTACHMENTS: CountRule = {
  sourcePaths: [`${AVAILABILITY}.available`, ...ALL_ATTACHMENTS.sourcePaths],
  sourceCount: (analysis) =>
    readDottedPath(analysis, AVAILABILITY) === undefined
      ? ALL_ATTACHMENTS.sourceCount(analysis)
      : countsOf(analysis)(`${AVAILABILITY}.available`),
};

export const countUnavailableImessageAttachments = (analysis: PlainRecord): number =>
  UNAVAILABLE.sourceCount(analysis) ?? 0;

export const IMESSAGE_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("imessage"),
  summary: "Compares the database of Messages with the conversations in the vault.",
  sourceInventoryUnavailableCode: "IMESSAGE_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The iMessage evaluator needs chat.db source counts for chats, messages, handles, attachments, replies, and tapbacks.",
  categories: [
    category("chats", "Chats", "chats", firstOf("totalChats"), "conversations"),
    category("messages", "Messages", "messages of chats other than tapbacks", MESSAGES, "messages"),
    category(
      "participants",
      "Participants",
      "people of chats",
      // A person may have several handles.
      firstOf("participantCount", "totalHandles", "authorship.activeHandleCount"),
      "participants",
    ),
    category("attachments", "Attachments", "attachments", ATTACHMENTS, "resourceLike"),
    category(
      "replies",
      "Replies",
      "inline replies",
      firstOf("messageTypes.threadReplyCount"),
      "replies",
      "optional",
    ),
    category(
      "tapbacks",
      "Tapbacks",
      "tapbacks",
      // The total also has those that were taken back.
      firstOf("reactionCount", "imessageFeatures.totalTapbacks"),
      "reactions",
      "optional",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return [
      ...warnOf(
        "IMESSAGE_SOURCE_MESSAGE_ERRORS",
        "iMessage source analysis found errored or corrupt messages.",
        {
          errorMessages: count("dataQuality.errorMessageCount"),
          corruptMessages: count("dataQuality.corruptMessageCount"),
        },
      ),
      ...warnOf(
        "IMESSAGE_ATTACHMENTS_UNAVAILABLE",
        "Some iMessage attachments were unavailable or offloaded.",
        { unavailableAttachments: countUnavailableImessageAttachments(analysis) },
      ),
    ];
  },
});

export const IMESSAGE_WINDOWS_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("imessage-windows"),
  summary: "Compares a backup of Messages with the conversations in the vault.",
  sourceInventoryUnavailableCode: "IMESSAGE_WINDOWS_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The iMessage Windows evaluator needs bounded counters for chats, messages, and attachments.",
  categories: [
    category("chats", "Chats", "conversations", firstOf("chatsProcessed", "totalChats"), "conversations"),
    category("messages", "Messages", "messages", firstOf("messagesProcessed", "totalMessages"), "messages"),
    category(
      "attachments",
      "Attachments",
      "attachments",
      firstOf("attachmentsProcessed", "totalAttachments"),
      "resourceLike",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    const attachmentsProcessed = count("attachmentsProcessed");
    const attachmentsCopied = count("attachmentsCopied", "attachmentsProcessed");
    const errors = warnOf(
      "IMESSAGE_WINDOWS_IMPORT_ERRORS",
      "The iMessage Windows plugin reported import errors.",
      { errorsEncountered: count("errorsEncountered") },
    );
    if (attachmentsCopied >= attachmentsProcessed) return errors;
    const notCopied = warnOf(
      "IMESSAGE_WINDOWS_ATTACHMENTS_NOT_COPIED",
      "Some iMessage Windows attachments were not copied from the backup.",
      { attachmentsProcessed, attachmentsCopied },
    );
    return [...errors, ...notCopied];
  },
});

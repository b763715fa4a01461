import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { type CountRule, countNames, countsOf, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

const SENDER_IDS = firstOf("authorship.uniqueSenderCount");

/** The vault knows senders by their names, which several may share. */
const SENDERS: CountRule = {
  sourcePaths: [...SENDER_IDS.sourcePaths, "authorship.bySenderName"],
  sourceCount: (analysis) => {
    const counts = [SENDER_IDS.sourceCount(analysis), countNames(analysis, "authorship.bySenderName")];
    const known = counts.filter((count) => count !== null);
    return known.length === 0 ? null : Math.min(...known);
  },
};

const REACTIONS = firstOf("interactions.totalReactionEntries");

export const TELEGRAM_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("telegram"),
  summary: "Compares the chats of an export with those in the vault.",
  sourceInventoryUnavailableCode: "TELEGRAM_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Telegram evaluator needs source counts for chats, messages, participants, media, replies, forwards, and reactions.",
  categories: [
    category("chats", "Chats", "chats", firstOf("totalChats"), "conversations"),
    category("messages", "Messages", "messages", firstOf("totalMessages"), "messages"),
    category("participants", "Participants", "different senders", SENDERS, "participants"),
    category("media", "Media", "messages with files", firstOf("media.messagesWithMedia"), "resourceLike"),
    category("replies", "Replies", "answers", firstOf("interactions.replyCount"), "replies", "optional"),
    category(
      "forwards",
      "Forwards",
      "forwarded messages",
      firstOf("interactions.forwardCount"),
      "forwards",
      "optional",
    ),
    category("reactions", "Reactions", "reactions", REACTIONS, "reactions", "optional"),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return [
      ...warnOf("TELEGRAM_MESSAGES_MISSING_DATES", "Telegram source analysis found messages without dates.", {
        missingDates: count("dataQuality.missingDateCount"),
      }),
      ...warnOf(
        "TELEGRAM_EMPTY_MESSAGES",
        "Telegram source analysis found empty messages without media.",
        { emptyMessages: count("dataQuality.emptyMessageCount") },
        "informational",
      ),
    ];
  },
});

import { addCounts } from "../../ai-conversations/tally.ts";
import type { TelegramSourceAnalysis } from "./source-analysis.ts";
import { summarizeChatSizes, summarizeTextLengths } from "./summarize-sizes.ts";
import { spanOf } from "./telegram-analysis.ts";

export function mergeTelegramAnalyses(analyses: readonly TelegramSourceAnalysis[]): TelegramSourceAnalysis {
  if (analyses.length === 0) {
    throw new Error("mergeTelegramAnalyses: at least one analysis is required");
  }
  return analyses.reduce(mergeTwo);
}

/** Most numbers are added up. What stands beside them can't be. */
function mergeTwo(left: TelegramSourceAnalysis, right: TelegramSourceAnalysis): TelegramSourceAnalysis {
  const sums = addCounts(left, right);
  const span = spanOf(left.temporal, right.temporal);
  const either = (flag: "hasPersonalInfo" | "hasContacts" | "hasSessions") =>
    left.export[flag] || right.export[flag];
  return {
    ...sums,
    version: 1,
    export: {
      ...sums.export,
      exportFormat: left.export.exportFormat,
      hasPersonalInfo: either("hasPersonalInfo"),
      hasContacts: either("hasContacts"),
      hasSessions: either("hasSessions"),
    },
    temporal: {
      ...sums.temporal,
      earliestMessage: span.earliest,
      latestMessage: span.latest,
      dateSpanDays: span.days,
    },
    chatStructure: {
      ...sums.chatStructure,
      ...summarizeChatSizes(
        [...left.chatStructure.perChatMessageCounts, ...right.chatStructure.perChatMessageCounts],
        [...left.chatStructure.perChatParticipantCounts, ...right.chatStructure.perChatParticipantCounts],
      ),
    },
    authorship: { ...sums.authorship, uniqueSenderCount: Object.keys(sums.authorship.bySenderId).length },
    contentStructure: {
      ...sums.contentStructure,
      ...summarizeTextLengths([
        ...left.contentStructure.perMessageTextLengths,
        ...right.contentStructure.perMessageTextLengths,
      ]),
    },
  };
}

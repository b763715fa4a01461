/*
 * Checks the merge on real database files: small ones are written to a temporary folder, analyzed
 * and then added up. The expected numbers cover those that are summed as well as those that must
 * be worked out anew.
 */
import { expect, it } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { MessagesDatabase } from "../source/messages-database.ts";
import { messagesTime, writeMessages } from "../testing/write-messages.ts";
import { analyzeIMessageDatabase } from "./analyze-messages.ts";
import { mergeIMessageAnalyses } from "./merge-analyses.ts";

/**
 * Each day makes one message, and an empty string makes one without a date. Every second message
 * is sent, starting with the second.
 */
function analyze(days: readonly string[], ann: string) {
  const path = `${tempFolder()}/chat.db`;
  writeMessages(path, {
    handles: [{ ROWID: 1, id: ann, service: "iMessage" }],
    chats: [{ ROWID: 1, guid: "c", style: 45, handles: [1] }],
    messages: days.map((day, index) => ({
      ROWID: index + 1,
      chat: 1,
      guid: `m${index}`,
      handle_id: 1,
      is_from_me: index % 2,
      text: "Hi",
      date: day ? messagesTime(`${day}T12:00:00Z`) : null,
    })),
  }).close();
  const database = new MessagesDatabase(path);
  try {
    return analyzeIMessageDatabase(database, {
      fileSizeBytes: 10,
      fileName: "chat.db",
      importMode: "direct",
    });
  } finally {
    database.close();
  }
}

it("adds up what several databases hold", () => {
  const one = analyze(["2021-03-01", "2021-03-31", ""], "ann");
  expect(one.temporal).toMatchObject({ dateSpanDays: 30, messagesByYear: { 2021: 2 }, missingDateCount: 1 });
  expect(mergeIMessageAnalyses([one])).toBe(one);
  // The last database has no messages, so it lacks both dates and must not disturb the span.
  const both = mergeIMessageAnalyses([one, analyze(["2022-03-31"], "ann"), analyze([], "bob")]);
  // The span runs from 2021-03-01 to 2022-03-31, which is 395 days and not 30 + 0. One message was
  // sent and three received, hence 0.33.
  expect(both).toMatchObject({
    version: 1,
    totalMessages: 4,
    export: { fileSizeBytes: 30, totalDatabaseRows: 10 },
    temporal: { dateSpanDays: 395, messagesByMonth: { "2021-03": 2, "2022-03": 1 } },
    conversationStructure: { perChatMessageCounts: [3, 1, 0], directChatCount: 3 },
    authorship: { sentReceivedRatio: 0.33, topHandles: [{ handleId: "ann", messageCount: 4 }] },
  });
  expect(() => mergeIMessageAnalyses([])).toThrow("at least one analysis is required");
});

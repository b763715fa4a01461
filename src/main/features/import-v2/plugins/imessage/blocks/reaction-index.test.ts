/*
 * Checks how `buildReactionIndex` groups rows by the message they refer to, sorts them by date and
 * marks those taken back, and which codes `isReactionRow` accepts.
 */
import { expect, it } from "vitest";
import { buildReactionIndex, isReactionRow, type ReactionRow } from "./reaction-index.ts";

const handles = new Map([[1, { handle_ROWID: 1, id: "ann@example.org", service: null }]]);

/**
 * Unless told otherwise, a reaction of Ann on part 0 of "target".
 */
const row = (code: number, date: number, fields: Partial<ReactionRow> = {}): ReactionRow => ({
  associated_message_guid: "p:0/target",
  associated_message_type: code,
  associated_message_emoji: null,
  is_from_me: 0,
  date,
  handle_id: 1,
  ...fields,
});

it("gathers reactions, oldest first, and what was taken back", () => {
  const emoji = (code: number, date: number, sign: string) =>
    row(code, date, { associated_message_emoji: sign });
  // The rows are out of order on purpose: the removal at 9 comes before the like at 4 that it
  // takes back. The removal at 5 must hit the cactus of 2 and spare the other emoji of 1.
  const index = buildReactionIndex(
    [
      row(3001, 9),
      row(2001, 4),
      row(2000, 3, { is_from_me: 1 }),
      // Only the reaction of the same person on the same part with the same emoji is meant.
      emoji(2006, 1, "🎉"),
      emoji(2006, 2, "🌵"),
      emoji(3006, 5, "🌵"),
      row(3000, 6, { associated_message_guid: "bp:other" }),
    ],
    handles,
  );
  const told = index
    .get("target")!
    .map(({ type, sender, emoji: sign, removed }) => [type, sender, sign, removed]);
  expect(told).toEqual([
    ["emoji", "ann@example.org", "🎉", false],
    ["emoji", "ann@example.org", "🌵", true],
    ["loved", "me", undefined, false],
    ["liked", "ann@example.org", undefined, true],
  ]);
  // A removal with nothing to take back still gets an entry, under the name of what it refers to:
  // 3000 - 1000 is 2000, "loved".
  expect(index.get("other")).toMatchObject([{ type: "loved", removed: true }]);
});

it("takes what apps send for messages", () => {
  // 2 and 3 lie outside the codes of reactions, while 1000 is accepted though it is below 2000.
  expect([2, 3, 1000, 2007, 3001].filter((code) => isReactionRow(row(code, 0)))).toEqual([1000, 2007, 3001]);
});

/*
 * Checks in one table which texts of a block's entity properties reach the full-text index, and in
 * which order. Each case compares the whole result, so a text too many fails just as one too few
 * does.
 */
import { expect, it } from "vitest";
import { flattenEntityProperties } from "./flatten-entity-properties.ts";

/**
 * Wraps the text in as many lists as asked: nested(2) is [["deep"]]. The cases with 20 and 21 mark
 * the last level that is read and the first that is not.
 */
function nested(depth: number): unknown {
  return depth === 0 ? "deep" : [nested(depth - 1)];
}

// JavaScript puts keys that look like integers first, in ascending order, which is why "1" comes
// before "2" in the case of the keys although the JSON has them the other way round.
it.each<[string, unknown, string]>([
  ["the same text once, trimmed", { a: " Ann ", b: "Ann\u00a0" }, "Ann"],
  ["lists with their lists", ["a", "b", ["a", "c"]], "a\nb\nc"],
  ["keys in their order", JSON.parse('{"2":"two","1":"one","b":"last"}'), "one\ntwo\nlast"],
  ["no times", { sent: new Date(0), date: "2024-01-05T10:00:00.000Z", revision: "20121012T210525Z" }, ""],
  [
    "names that begin with a time",
    { filename: "2024-01-05T10.30 Contract.pdf", title: "20240105T1030 Call with Ann" },
    "2024-01-05T10.30 Contract.pdf\n20240105T1030 Call with Ann",
  ],
  ["no number of an account", { sender: "4325636679", platform: "telegram" }, ""],
  [
    "of a message only whose it is",
    {
      sender: "user5",
      sender_name: "Ann",
      channel: "telegram_chat_5",
      reply_to: "12",
      platform: "telegram",
      variant: "text",
    },
    "Ann",
  ],
  [
    "the addresses of people, but not what stands for them",
    { sender: "self", participants: ["447700900110", "user", "ann@example.com"], role: "user" },
    "447700900110\nann@example.com",
  ],
  [
    "of a post its author's names",
    { author: "2244994945", author_name: "Ann", mentions: ["bob"], platform: "twitter" },
    "Ann\nbob",
  ],
  [
    "numbers that people search for",
    { orderNumber: 4711, ISBN: 978, publication: { year: 1e21 } },
    "4711\n978\n1e+21",
  ],
  ["no other numbers", { width: 640, latitude: 1.5, id: Number.NaN }, ""],
  ["nothing without a text", { isRead: true, empty: {}, blank: " ", missing: null }, ""],
  ["twenty levels", nested(20), "deep"],
  ["no further level", nested(21), ""],
])("gives %s", (_, properties, text) => {
  expect(flattenEntityProperties(properties)).toBe(text);
});

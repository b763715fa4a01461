import { expect, it } from "vitest";
import { propertyTextOf } from "./property-text-of.ts";

function nested(depth: number): unknown {
  return depth === 0 ? "deep" : [nested(depth - 1)];
}

it.each<[string, unknown, string]>([
  ["the same text once, trimmed", { title: " Ann ", subject: "Ann\u00a0" }, "Ann"],
  ["lists with their lists", { tags: ["a", "b", ["a", "c"]] }, "a\nb\nc"],
  ["nothing under other keys", { list_type: "ordered", source_file_name: "contacts.vcf", uid: "a1b2" }, ""],
  ["no account by its number", { sender: "4325636679", platform: "telegram" }, ""],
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
    {
      sender: "self",
      participants: ["447700900110", "user", "ann@example.com"],
      organizer: "MAILTO:bob@b.org",
    },
    "447700900110\nann@example.com\nbob@b.org",
  ],
  [
    "of a post its author's names",
    { author: "2244994945", author_name: "Ann", mentions: ["bob"], platform: "twitter" },
    "Ann\nbob",
  ],
  ["who wrote a page, but not each line of it", { author: "Ann", page_uid: "x" }, ""],
  [
    "numbers that people search for",
    { orderNumber: 4711, ISBN: 978, publication: { year: 1e21 }, title: 1984 },
    "4711\n978\n1e+21\n1984",
  ],
  ["no other numbers", { width: 640, phone_count: 555, log_id: 1614211200000, year: Number.NaN }, ""],
  ["nothing without a text", { title: true, tags: {}, notes: " ", author: null }, ""],
  ["twenty levels", { tags: nested(19) }, "deep"],
  ["no further level", { tags: nested(20) }, ""],
])("gives %s", (_, properties, text) => {
  expect(propertyTextOf({ entity: { properties } })).toBe(text);
});

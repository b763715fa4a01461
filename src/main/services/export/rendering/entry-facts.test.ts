/*
 * Checks how facts about an entry are gathered from its metadata and time columns, and how a time
 * is worded for people. Each row of the first table gives properties, further metadata and
 * columns, which are joined into one database row; the last cell holds the facts that must come
 * out.
 */
import { expect, it } from "vitest";
import { readEntryFacts, writeTime } from "./entry-facts.ts";

const CREATED = "2024-05-01T10:00:00.000Z";
const UPDATED = "2024-05-02T10:00:00.000Z";
/**
 * Less than a day away from 1970, so it counts as no time at all, just as a column of 0 does.
 */
const EPOCH = new Date(0).toISOString();
/**
 * The later mtime is what yields an updated time; with equal columns there is none.
 */
const columns = { ctime: Date.parse(CREATED), mtime: Date.parse(UPDATED) };

it.each([
  ["a chat with times in its columns alone", {}, {}, columns, { created: CREATED, updated: UPDATED }],
  ["one that has a single time", {}, {}, { ...columns, mtime: columns.ctime }, { created: CREATED }],
  ["an entry that nobody dates", { created_at: EPOCH, updated_at: EPOCH }, {}, { ctime: 0, mtime: 0 }, {}],
  [
    "a note with a day",
    { created_at: "2024-05-01", author: ["Ann"] },
    {},
    {},
    { created: "2024-05-01", author: ["Ann"] },
  ],
  [
    "a mail",
    { date: CREATED, from: "ann@a.org", from_name: "Ann" },
    { original: { labels: ["Trips"] }, processed_data: { original_folder_path: "Top/Inbox/2024" } },
    {},
    { created: CREATED, author: "Ann <ann@a.org>", tags: ["Trips"], folder: "Inbox/2024" },
  ],
  [
    "a post",
    { timestamp: CREATED, author: "12345", author_name: "Ann", author_handle: "ann" },
    {},
    {},
    { created: CREATED, author: "Ann" },
  ],
  ["a post of nobody known", { timestamp: CREATED, author: "12345" }, {}, {}, { created: CREATED }],
  ["a note with its tags in a line", { tags: "sea, boats" }, {}, {}, { tags: ["sea", "boats"] }],
  [
    "a book with highlights",
    { author: "Ann Lee", source_url: "https://a.org" },
    { original: { documentTags: ["sea"] } },
    {},
    { author: "Ann Lee", url: "https://a.org", tags: ["sea"] },
  ],
  [
    "a message of a group",
    { sender_name: "Bo", sender: "user12" },
    { shape: ["chat", "turn", "message", "group"] },
    {},
    { author: "Bo" },
  ],
  ["a message of nobody known", {}, { shape: ["chat", "turn", "message", "group"] }, {}, {}],
  [
    "a bookmark",
    { saved_at: CREATED, url: "https://a.org", folder: "Later", tags: ["read"] },
    {},
    {},
    { created: CREATED, url: "https://a.org", folder: "Later", tags: ["read"] },
  ],
])("finds what the source tells of %s", (_what, properties, more, times, facts) => {
  const metadata = JSON.stringify({ entity: { properties }, ...more });
  // toEqual takes a key that is undefined for one that is missing, so the table can leave out
  // facts that nobody tells.
  expect(readEntryFacts({ metadata, ctime: null, mtime: null, ...times })).toEqual(facts);
});

// A bare day is read as midnight in UTC and cut after 16 characters. The last two have no Z at the
// end and come back as typed, since reading them would depend on the time zone.
it.each([
  [CREATED, "Wed, 01 May 2024 10:00:00 GMT"],
  ["2024-05-01", "Wed, 01 May 2024"],
  ["May 1, 2024", "May 1, 2024"],
  ["2024-05-01 10:00", "2024-05-01 10:00"],
])("tells people when %s was, in any time zone", (time, text) => {
  expect(writeTime(time)).toBe(text);
});

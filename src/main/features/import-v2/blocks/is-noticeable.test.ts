/*
 * Pins down which changes of a block count as noticeable to a reader, by handing lists of property
 * changes to isNoticeable and listNoticeable. Small builders make the changes, with metadata as
 * JSON text on both sides. Two tables hold the cases for and against, and several cases differ
 * between them in one detail only, such as a flag. The tests after them cover what a single change
 * can't show: repeated news, texts that carry their own position, and blocks whose source_uid has
 * changed too.
 */
import { expect, it } from "vitest";
import { isNoticeable, listNoticeable } from "./is-noticeable.ts";

const change = (property: string, oldValue: unknown, newValue: unknown) => ({ property, oldValue, newValue });
/**
 * Gives a list of one change, so that cases can use it alone or spread it beside others.
 * JSON.stringify drops keys that are undefined, so an optional argument left out by a builder is
 * absent from the metadata.
 */
const facts = (old: object, fresh: object) => [
  change("metadata", JSON.stringify(old), JSON.stringify(fresh)),
];
/**
 * The content is itself JSON and holds the paragraph's index beside its text. The old value is
 * only a filler, which the test on paragraphs replaces.
 */
const paragraph = (paragraphIndex: number, text = "Rye") =>
  change("content", "", JSON.stringify({ text, paragraphIndex }));
const GROUP_OF_X = { display_metadata: { blockType: "group-conversation" } };
const ofSubtype = (subtype: string, properties: object) => ({ entity: { subtype, properties } });
/**
 * The flag decides about a new hash: from "a" to "b" is noticeable without hasExtractedText, but
 * not when it is true on both sides.
 */
const file = (hash: string, hasExtractedText?: boolean) => ({
  entity: { subtype: "filesystem", properties: { hash } },
  processed_data: { documentStats: { hasExtractedText } },
});
const folder = (name: string, isRoot?: boolean) => ({ isRoot, entity: { properties: { name } } });
/**
 * The start stands both in the entity and in the original, so a new one changes two facts at once.
 * The datetype tells a whole day from a point in time.
 */
const holiday = (start: string, datetype = "date") => ({
  entity: { properties: { start_datetime: start } },
  original: { start, datetype },
});
/**
 * Midnight of 1 January 2024 in Berlin, which is an hour ahead of UTC in winter. The next constant
 * is the same midnight in UTC, so the two are an hour apart but mean the same holiday. With the
 * datetype "date-time" that hour counts.
 */
const IN_BERLIN = "2023-12-31T23:00:00.000Z";
const IN_GREENWICH = "2024-01-01T00:00:00.000Z";
/**
 * A new name shows up twice, in the content and in the metadata. It is noticeable for an ordinary
 * folder, but not for one with isRoot set.
 */
const renameFolder = (isRoot?: boolean) => [
  change("content", "Letters", "Letters (1)"),
  ...facts(folder("Letters", isRoot), folder("Letters (1)", isRoot)),
];

// Each row has the words that complete the test's title, then the changes. Some have a counterpart
// in the next table: a holiday moved from 1 to 2 January is noticeable, one moved between the two
// midnights is not.
it.each([
  ["a text", [change("content", "a", "b")]],
  ["another folder", [change("container", "a", "b")]],
  ["the time of an appointment", facts({ original: { start: 1 } }, { original: { start: 2 } })],
  [
    "an hour later, even at midnight",
    facts(holiday(IN_BERLIN, "date-time"), holiday(IN_GREENWICH, "date-time")),
  ],
  ["a holiday on the next day", facts(holiday(IN_BERLIN), holiday("2024-01-02T00:00:00.000Z"))],
  ["a fact that is new", facts({}, { entity: { properties: { tags: ["a"] } } })],
  [
    "a file, not only its times",
    facts({ original: { created: 1, hash: "a" } }, { original: { created: 2 } }),
  ],
  [
    "the author of a document",
    facts(ofSubtype("pdf", { author: "Ann" }), ofSubtype("pdf", { author: "Bob" })),
  ],
  ["a further link", facts({ component_entities: [] }, { component_entities: [{ component_id: "a" }] })],
  ["another picture", facts(file("a"), file("b"))],
  ["a folder with another name", renameFolder()],
  ["something below a list", facts({ a: [{ b: 1 }] }, { a: [{ b: 2 }] })],
])("a reader would notice %s", (_, changes) => {
  // Both flags are off in the two tables, so the verdict rests on the changes alone.
  expect(isNoticeable({ changes, is_boundary: false, is_entry: false })).toBe(true);
});

// Rows with several changes expect false for the list as a whole, so none of them may count. The
// accents case compares one composed character with a letter and a combining mark, which are equal
// under Unicode normalization.
it.each([
  [
    "times and the place among neighbours",
    [change("ctime", 1, 2), change("mtime", 1, 2), change("additional_dates", "{}", '{"due":1}')],
  ],
  [
    "where a shortened link leads",
    facts(ofSubtype("twitter-post", {}), {
      ...ofSubtype("twitter-post", { urls: ["a.example"] }),
      original: { media_link: { url: "b" } },
    }),
  ],
  [
    "who wrote in a group of X",
    [
      change("content", "Group: 1 participants (2 messages)", "Group: 2 participants (2 messages)"),
      ...facts(GROUP_OF_X, { ...GROUP_OF_X, entity: { properties: { participants: ["1", "2"] } } }),
    ],
  ],
  [
    "another place in the source",
    [change("sequence", 1, 2), ...facts({}, { processed_data: { rowNumber: 2 } })],
  ],
  [
    "the tasks in a calendar",
    facts({ original: { otherComponents: [{ due: 1 }] } }, { original: { otherComponents: [] } }),
  ],
  [
    "that newer exports of a messenger tell a time twice",
    facts(
      { entity: { type: "Message" }, original: { date: "a" } },
      { entity: { type: "Message" }, original: { date: "a", date_unixtime: "1" } },
    ),
  ],
  ["where a holiday begins", facts(holiday(IN_BERLIN), holiday(IN_GREENWICH))],
  [
    "the same in its text",
    [
      change("content", `Start: ${IN_BERLIN}\nLocation: Rome`, `Start: ${IN_GREENWICH}\nLocation: Rome`),
      ...facts({ original: {} }, { original: { is_all_day: true } }),
    ],
  ],
  [
    "the extension under which the vault stores a file",
    facts(
      ...([".bin", ".dwg"].map((end) => ({ resource_uri: `res://${"a".repeat(64)}${end}` })) as [
        object,
        object,
      ]),
    ),
  ],
  ["the number that a browser gives a bookmark", facts({ original: { id: "7" } }, { original: { id: "8" } })],
  [
    "what a mail program notes, and where the mail lies in its archive",
    facts(
      { original: { labels: ["Unread"], size: 10, sourceByteRange: { byteOffset: 0 } } },
      { original: { labels: [], size: 4, sourceByteRange: { byteOffset: 90 } } },
    ),
  ],
  [
    "when and to whom a mail was sent",
    facts(
      { entity: { type: "Email", properties: { date: "1", to: ["d@x.org"] } }, original: { date: "1" } },
      { entity: { type: "Email", properties: { date: "2", to: ["r&d@x.org"] } }, original: { date: "2" } },
    ),
  ],
  [
    "which words of a mail are a link",
    facts(
      { processed_data: { blockType: "email-body" } },
      { processed_data: { blockType: "email-body" }, rawContent: "[a](https://x.org)" },
    ),
  ],
  ["the same in its envelope", facts({ envelope: { date: "1" } }, { envelope: { date: "2" } })],
  [
    "that a message was read",
    facts(ofSubtype("direct", { is_read: false }), ofSubtype("direct", { is_read: true })),
  ],
  [
    "that a conversation goes on",
    facts(ofSubtype("ai-dialogue", { turn_count: 2 }), ofSubtype("ai-dialogue", { turn_count: 3 })),
  ],
  [
    "that more people like a post",
    facts(
      { entity: { properties: { engagement: { likes: "1" } } }, original: { favorite_count: "1" } },
      { entity: { properties: { engagement: { likes: "2" } } }, original: { favorite_count: "2" } },
    ),
  ],
  ["the checksum of a document whose texts tell what is new", facts(file("a", true), file("b", true))],
  ["how the chosen folder is called", renameFolder(true)],
  ["accents that are written in another way", [change("content", "Caf\u00e9", "Cafe\u0301")]],
  [
    "that a link leads to a note which lies elsewhere",
    facts(
      { component_entities: [{ entity_properties: { target_uid: "inbox/a.md" } }] },
      { component_entities: [{ entity_properties: { target_uid: "archive/a.md" } }] },
    ),
  ],
  [
    "that links lead on which did not",
    facts({}, { component_entities: [{ entity_properties: { asset_uri: "a", target_uid: "a.md" } }] }),
  ],
  [
    "by which link a text names a file",
    facts(
      { component_entities: [{ entity_properties: { filename: "a.pdf" } }] },
      { component_entities: [{ entity_properties: { filename: "a.pdf", asset_uri: "b/a.pdf" } }] },
    ),
  ],
  ["the properties of a note beside its text", facts({}, { parsed: { tags: ["a"] } })],
  [
    "links that stand elsewhere in the text",
    facts(
      { component_entities: [{ position_in_content: 1 }] },
      { component_entities: [{ position_in_content: 9 }] },
    ),
  ],
  [
    "who edited a block in Roam",
    facts(ofSubtype("roam-block", { author: "Ann" }), ofSubtype("roam-block", { author: "Ann Lee" })),
  ],
  [
    "where a paragraph stands in its document",
    facts(
      {
        entity: { subtype: "worddoc-block" },
        original: { wordAst: { runs: [{ media: { partPath: "1.png" } }] } },
      },
      {
        entity: { subtype: "worddoc-block" },
        original: { wordAst: { runs: [{ media: { partPath: "2.png" } }] } },
      },
    ),
  ],
])("a reader would not notice %s", (_, changes) => {
  expect(isNoticeable({ changes, is_boundary: false, is_entry: false })).toBe(false);
});

it("finds a new title once, and passes over what else has moved with it", () => {
  // The title goes from "Rye" to "Spelt" in the content and again in the metadata, while sequence,
  // mtime and order merely shift.
  const changes = [
    change("sequence", 1, 2),
    change("mtime", 1, 2),
    change("content", "Rye", "Spelt"),
    ...facts({ original: { title: "Rye", order: 1 } }, { original: { title: "Spelt", order: 2 } }),
  ];
  const found = [...listNoticeable({ changes, is_boundary: true, is_entry: true })];
  // Comparing the whole list also catches a title reported a second time through the metadata.
  expect(found.map(({ property }) => property)).toEqual(["content"]);
});

it("looks into paragraphs of Apple Notes, whose texts say where they stand", () => {
  const isNoticed = (oldText: string, ...renaming: ReturnType<typeof change>[]) => {
    // The old value is the JSON of paragraph 1 and the new one that of paragraph 2, so the strings
    // differ even when both texts are "Rye". Only "Spelt" against "Rye" is a change of words.
    const changes = [...renaming, { ...paragraph(2), oldValue: paragraph(1, oldText).newValue }];
    return isNoticeable({ changes, is_boundary: false, is_entry: false });
  };
  expect([isNoticed("Rye"), isNoticed("Spelt")]).toEqual([false, true]);
  // A new source_uid beside the shifted index doesn't make the unchanged text noticeable.
  expect(isNoticed("Rye", change("source_uid", "a", "b"))).toBe(false);
});

// The last part of the path decides: from "a/plan" to "b/plan" it stays "plan", so nothing is
// noticed, while "a/idea" ends in another name. In the source_uid the slash is written as %2F.
it.each([
  ["the folder", "word:b%2Fplan", "b/plan", false],
  ["the file", "word:a%2Fidea", "a/idea", true],
])("looks into a title that is a path: %s has another name", (_, name, title, isNoticed) => {
  // The same path stands in the source_uid, the content and the metadata, and all three change
  // together, as they must for the folder case to show that none of them counts.
  const changes = [
    change("source_uid", "word:a%2Fplan", name),
    change("content", "a/plan", title),
    ...facts(ofSubtype("worddoc", { title: "a/plan" }), ofSubtype("worddoc", { title })),
  ];
  expect(isNoticeable({ changes, is_boundary: true, is_entry: true })).toBe(isNoticed);
});

// A new source_uid alters the verdict on a move. The first table expects a changed container to be
// noticed even for a block that is no entry; here, with the source_uid changed as well, it counts
// for entries only.
it.each([
  ["a text below another heading", false, "container", false],
  ["an entry in another folder", true, "container", true],
  ["an entry with another title", true, "content", true],
  ["an entry whose folder has another name", true, "sequence", false],
])(
  "knows whether a reader would notice %s, now that its name is another",
  (_, is_entry, property, isNoticed) => {
    // The values are the same "a" and "b" for each property, even for sequence, so the cases
    // differ just in the property's name and the flag.
    const changes = [change("source_uid", "a", "b"), change(property, "a", "b")];
    // Boundary and entry are set together, so a block that is only one of the two isn't covered by
    // these cases.
    expect(isNoticeable({ changes, is_boundary: is_entry, is_entry })).toBe(isNoticed);
  },
);

/*
 * Pins down the text that writeRows makes of stored rows, in its plain and its Markdown form. Each
 * test builds rows with storedRows, whose entries start with a depth and a text, and compares the
 * whole result, blank lines included. Together they cover who is named and when, how blocks are
 * set apart, and what files, cards, tables and references become. Dates are matched loosely, since
 * their wording depends on where the tests run.
 */
import { expect, it } from "vitest";
import { writeRows } from "./document-text.ts";
import { storedRows, THOUGHTS, turn } from "./testing/stored-rows.ts";

const CHATGPT = { processed_data: { datasource: "chatgpt" } };

it("writes what a reader sees: who says what, without reasoning", () => {
  const rows = storedRows([
    [0, "Bread"],
    [1, "How long?", turn("user")],
    [1, "Hm", THOUGHTS],
    [1, "Six hours.", turn("assistant")],
    [2, "Six hours.", { blockType: "paragraph", gapBefore: false }],
    [2, "- at 19 °C", { blockType: "listItem", gapBefore: true, depth: 0 }],
    [2, "- or less", { blockType: "listItem", gapBefore: false, depth: 1 }],
    [
      2,
      "Wait.\nThen bake.",
      { blockType: "blockquote", gapBefore: true, rawContent: "> Wait.\n> Then bake." },
    ],
    [2, 'More in \uE200entity\uE202["book","Bread",1]\uE201.\uE200cite\uE202turn0search1\uE201', CHATGPT],
  ]);
  // The reasoning is gone, and “Six hours.” stands once though both the turn and its paragraph
  // hold it. The nested item follows after a single line break, since it has no gap before it, and
  // is indented by three blanks.
  expect(writeRows(rows, "markdown")).toBe(
    "Bread\n\n**You:**\n\nHow long?\n\n**Assistant:**\n\nSix hours.\n\n- at 19 °C\n   - or less\n\n> Wait.\n> Then bake.\n\nMore in Bread.[2]",
  );
  // From the fourth row on there is just one turn left, so no name is written above it.
  expect(writeRows(rows.slice(3), "markdown")).toMatch(/^Six hours\.\n\n- at/);
  // The plain form indents a nested item by two blanks per level, where Markdown takes three.
  expect(writeRows(rows.slice(3, 7), "text")).toBe("Six hours.\n\n- at 19 °C\n  - or less");
});

it("names who speaks once, however many turns only used tools", () => {
  const rows = storedRows([
    [0, "Bread"],
    [1, "How long?", turn("user")],
    [1, "Let me look.", turn("assistant")],
    [1, "", turn("assistant")],
    [2, "search: bread", THOUGHTS],
    [1, "Six hours.", turn("assistant")],
  ]);
  // The empty turn leaves neither a name nor a blank line. The last answer is still set apart as a
  // turn of its own, but the heading is not repeated, because it equals the one before.
  expect(writeRows(rows, "text")).toBe(
    "Bread\n\nYou:\n\nHow long?\n\nAssistant:\n\nLet me look.\n\nSix hours.",
  );
});

// A file counts as content: the last turn has no text, yet gets its heading and the name of its
// file.
it("names the files that were sent with a message, or instead of one", () => {
  const file = (filename: string) => ({ type: "media", attributes: { source: "metadata", filename } });
  const rows = storedRows([
    [0, "Lease"],
    [1, "How much?", turn("user"), 0, [file("lease.pdf")]],
    [2, "How much?", { blockType: "paragraph", gapBefore: false }],
    [1, "850 euros", turn("assistant")],
    [1, "", turn("user"), 0, [file("house.png")]],
  ]);
  expect(writeRows(rows, "text")).toBe(
    "Lease\n\nYou:\n\n![[lease.pdf]]\nHow much?\n\nAssistant:\n\n850 euros\n\nYou:\n\n![[house.png]]",
  );
});

it("tells below a text which part of it could not be read", () => {
  const unreadParts = { pages: { withoutText: 4, all: 6 } };
  const rows = storedRows([
    [0, "lease.pdf", { unreadParts }],
    [1, "Between Ann and Bob", { blockType: "paragraph" }],
  ]);
  // The note is joined to its row by a single line break, and the next block follows after a blank
  // line.
  expect(writeRows(rows, "text")).toBe(
    "lease.pdf\n[4 of 6 pages have no text that can be read.]\n\nBetween Ann and Bob",
  );
});

it("tells all that stands on the cards of appointments and contacts", () => {
  const detail = (kind: string, normalized: object) => ({
    shape: ["list", "item", "contact-detail", kind],
    normalized,
    processed_data: { blockType: "contact-detail" },
  });
  // The month counts from zero, so this is 2 May 2024 at eight, local time.
  const meeting = { startDate: new Date(2024, 4, 2, 8).toISOString(), location: "Room 5" };
  const rows = storedRows([
    [0, "Ann Lee"],
    [1, "Ferry Line", detail("organization", { organization: "Ferry Line" })],
    [1, "cell: 555", detail("phone", { number: "555", label: "cell" })],
    [1, "Dentist", { entity: { type: "Event", properties: meeting } }],
  ]);
  // A card's label replaces the stored one, as “cell” becomes “Mobile”. Only the year of the date
  // is checked, as the rest depends on the locale.
  expect(writeRows(rows, "text")).toMatch(
    /^Ann Lee\n\nCompany: Ferry Line\n\nMobile: 555\n\nDentist\nWhen: .*2024.*\nWhere: Room 5$/,
  );
});

it("writes plain text with its blanks, the cells of its tables, and the sites behind its references", () => {
  const page = { source_url: "https://www.bread.example/a", citation_key: "turn0search1" };
  const [answer, ...blocks] = storedRows([
    [
      0,
      "Bread",
      turn("assistant", [], { component_entities: [{ entity_type: "Citation", entity_properties: page }] }),
    ],
    [1, "\tif rising:\n\n\t\twait()"],
    [1, "| a | b |"],
    [1, "So they say[2]."],
  ]);
  const block = (type: string) => ({ type, parents: [], attributes: {} });
  const annotated = [
    { text: "\uFFFC\tif rising:\n\n\t\twait()\n", blocks: [block("fence")], marks: [] },
    {
      text: "\uFFFC\uFFFC\uFFFC\uFFFCb\uFFFC\uFFFCc\uFFFCd",
      blocks: ["table", "table_row", "table_cell", "table_cell", "table_row", "table_cell", "table_cell"].map(
        block,
      ),
      marks: [],
    },
    {
      text: "\uFFFCSo they say[2].",
      written: "So they **say**[2].",
      blocks: [block("paragraph")],
      marks: [
        {
          type: "citation_marker",
          range: "[12..15)",
          attributes: { citations: [{ citationKey: "turn0search1" }] },
        },
      ],
    },
  ];
  // The annotated content takes the place of what storedRows made, while the source stays as it
  // was. The expected table therefore has the cells b, c and d, not “| a | b |”.
  const rows = blocks.map((row, index) => ({ ...row, content: annotated[index]! }));
  expect(writeRows([answer!, ...rows], "text")).toBe(
    "\tif rising:\n\n\t\twait()\n\n\tb\nc\td\n\nSo they say[bread.example].",
  );
  // The written form has extra asterisks, so the offsets 12 to 15 don't fit it. The reference is
  // found there by its text “[2]” instead.
  expect(writeRows([answer!, ...rows], "markdown")).toMatch(/\n\nSo they \*\*say\*\*\[bread\.example\]\.$/);
});

it.each(["text", "markdown"] as const)("writes a post as %s as one reads it on X", (form) => {
  const metadata = { processed_data: { datasource: "x-twitter" } };
  const [post] = storedRows([
    [1, "AT&amp;T: https://t.co/a", metadata, 0, [{ type: "paragraph" }], "\uFFFCAT&T: https://a.example"],
  ]);
  // The text comes from the annotated content, where the entity is decoded and the short link is
  // replaced.
  expect(writeRows([post!], form)).toBe("AT&T: https://a.example");
});

it("tells who said what to whom in a chat between people, and when", () => {
  const say = (sender_name: string, rest: object = {}) => ({
    shape: ["chat", "turn", "message", "group"],
    entity: { type: "Message", properties: { sender_name, ...rest } },
  });
  const answer = { ...say("Carla"), processed_data: { reply_to_uid: "boat" }, reactions: [{ emoji: "👍" }] };
  const rows = storedRows([
    [0, "Family"],
    [1, "I am pregnant", say("Ada", { is_from_me: true, forwarded_from: "Carla" })],
    [1, "No, never!", answer, 5],
    [1, "Good night", say("Carla"), 5],
    [1, "Sleep well", say("Carla"), 5],
  ]);
  // The message answered isn't among the rows, so its text is passed in under the key that
  // reply_to_uid names.
  const text = writeRows(rows, "text", new Map([["boat", "Shall we sell the boat?"]]));
  // Headings hold a formatted time, which is replaced before comparing. “Sleep well” gets no
  // heading, since its own would equal the one above “Good night”.
  expect(text.replace(/\w+ \d+, 2023 at [\d:]+\s\w+/g, "TIME")).toBe(
    [
      "Family",
      "Carla, forwarded by You, TIME:",
      "I am pregnant",
      "Carla, TIME, to “Shall we sell the boat?”:",
      "No, never!\nReactions: 👍",
      "Carla, TIME:",
      "Good night",
      "Sleep well",
    ].join("\n\n"),
  );
});

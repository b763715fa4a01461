/*
 * Checks the text that is made for a block's vector, for one data source after another. `compose`
 * builds a block and, where metadata for it is given, a boundary above it, and passes both through
 * `composeEmbeddingText`, so the choice of describer, the header and the cleaning of the body are
 * tested together.
 */
import { expect, it } from "vitest";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { composeEmbeddingText } from "./compose-embedding-text.ts";
import type { EmbeddedBlock } from "./embedding-text-context.ts";

/**
 * Without `parsedMeta` the block has no boundary; an empty record gives it one with a title but no
 * metadata.
 */
function compose(
  datasourceName: string,
  blockMeta: PlainRecord,
  parsedMeta?: PlainRecord,
  title = "",
  content = "Hello",
): string {
  const block: EmbeddedBlock = {
    source_uid: "a",
    content,
    annotations_text: "\ufffcHello",
    metadata: null,
    is_boundary: 0,
    container: null,
    structure_type: "sequence",
  };
  const boundary = { ...block, content: title, annotations_text: "", is_boundary: 1, level: 1 };
  const idPathAncestors = parsedMeta ? [{ ...boundary, parsedMeta }] : [];
  return composeEmbeddingText({
    block,
    blockMeta,
    datasourceName,
    idPathAncestors,
    boundaryChain: idPathAncestors,
  });
}

/**
 * `mbox` looks for this shape in the boundary's metadata, `x-twitter` in the block's own.
 */
const mail = (properties: PlainRecord) => ({ entity: { properties } });

// Each row holds the data source, the block's metadata, the boundary's metadata and the text
// expected. The row with `reply_to_guid` expects no `(reply)`, since only `thread_originator_guid`
// counts as one. `readwise-highlights-remote` isn't an id in the table of describers, so its row
// tests the aliases too.
it.each([
  [
    "telegram",
    { original: { from: "Ann", reply_to_message_id: 7 } },
    { original: { type: "personal_chat", name: "Ann" } },
    "Telegram personal_chat message from Ann in 'Ann' (reply)\nHello",
  ],
  [
    "imessage",
    { original: { is_from_me: 1 }, processed_data: { service: "SMS" } },
    { original: { display_name: "Family" } },
    "iMessage via SMS message in 'Family' (sent by me)\nHello",
  ],
  ["imessage", { original: { reply_to_guid: "before" } }, undefined, "iMessage message\nHello"],
  [
    "imessage",
    { processed_data: { isFromMe: false }, original: { thread_originator_guid: "question" } },
    undefined,
    "iMessage message (reply)\nHello",
  ],
  ["mbox", {}, mail({ subject: "Bread : a plan" }), "Email: Bread : a plan\nHello"],
  [
    "mbox",
    {},
    mail({ from: "ann@a", to: [{ name: "Ben", address: "ben@b" }, { address: "cy@c" }], subject: "Hi" }),
    "Email from ann@a to Ben, cy@c: Hi\nHello",
  ],
  [
    "outlook-pst",
    {},
    {
      original: { senderName: "Ann", conversationTopic: "Hi" },
      processed_data: { original_folder_path: "Inbox" },
    },
    "Outlook email from Ann: Hi [folder: Inbox]\nHello",
  ],
  [
    "readwise-highlights-remote",
    { processed_data: { bookTitle: "Emma", bookAuthor: "Jane Austen", location: 12, tags: ["love", "wit"] } },
    undefined,
    'Highlight from "Emma" by Jane Austen (p. 12) [tags: love, wit]\nHello',
  ],
  ["x-twitter", mail({ reply_to: "1", hashtags: ["a", "b"] }), undefined, "Tweet (reply) [a, b]\nHello"],
  [
    "ics-calendar",
    { processed_data: { location: "Vienna", recurrence: "weekly", description: "Bring bread" } },
    undefined,
    "Calendar event: Hello at Vienna (weekly)\nBring bread",
  ],
  ["ics-calendar", {}, undefined, "Calendar event: Hello"],
  [
    "vcf-contacts",
    { normalized: { organizations: ["Mill"], titles: ["Baker"], emails: [{ value: "ann@a" }] } },
    undefined,
    "Contact: Hello, Mill (Baker) [ann@a]",
  ],
])("says what a block of %s is: %j", (datasourceName, blockMeta, boundaryMeta, text) => {
  expect(compose(datasourceName, blockMeta, boundaryMeta)).toBe(text);
});

it("reads posts as X shows them", () => {
  const post = { processed_data: { blockType: "tweet" }, ...mail({ urls: ["https://a.example"] }) };
  // The entity is decoded, and the short link gives way to the address from the metadata.
  expect(compose("x-twitter", post, undefined, "", "R&amp;D: https://t.co/a")).toBe(
    "Tweet\nR&D: https://a.example",
  );
});

it("puts the title of its document before any other block", () => {
  // Only the first line of the title is used, and none of it where the body already starts with
  // that line.
  expect(compose("markdown", {}, {}, "Recipes\nold and new")).toBe("Recipes\nHello");
  expect(compose("markdown", {}, {}, "Hello")).toBe("Hello");
  expect(compose("markdown", {})).toBe("Hello");
});

it("cuts a title never in the middle of a character", () => {
  // The last character takes two UTF-16 units, the 120th and the 121st, so a cut after 120 units
  // keeps half of it.
  const title = `${"a".repeat(119)}\u{1f35e}`;
  expect(compose("markdown", {}, {}, title).isWellFormed()).toBe(true);
});

it("reads answers of ChatGPT without its own signs", () => {
  // The numbers of the sources go up by one: `search1` and `search4` are expected as 2 and 5.
  const answer = 'entity["people","Marie Curie",0] was born in Warsaw. citeturn0search1turn0search4';
  expect(compose("chatgpt", {}, {}, "Physicists", answer)).toBe(
    "Physicists\nMarie Curie was born in Warsaw. [2, 5]",
  );
  // Nothing but a sign: the describer falls back to the raw text where removing signs leaves none,
  // so only a word of it is checked.
  const pictures = '\ue200image_group\ue202{"query":["Warsaw"]}\ue201';
  expect(compose("chatgpt", {}, {}, "Physicists", pictures)).toContain("Warsaw");
});

it("reads the texts of saved articles without their markup", () => {
  const meta = { processed_data: { blockType: "content" } };
  expect(compose("readwise", meta, {}, "Bread", "<p>Flour &amp; <b>water</b></p>")).toBe(
    "Bread\nFlour & water",
  );
});

it("reads notes of Evernote without their markup, and nothing that is encrypted", () => {
  const line = '<div>Flour &amp; <en-crypt cipher="AES">RU5DM==</en-crypt><b>water</b></div>';
  expect(compose("evernote", {}, {}, "Bread", line)).toBe("Bread\nFlour & water");
  // A block of type `note` holds the bare title, which isn't parsed as HTML, so its `<` has to
  // come through.
  const note = { processed_data: { blockType: "note" } };
  expect(compose("evernote", note, undefined, "", "a < b")).toBe("a < b");
});

it("reads the paragraphs of notes with their tags", () => {
  const characterRuns = [
    { text: "Buy " },
    { text: "\ufffc", isAttachmentPlaceholder: true, hashtag: "#bread" },
  ];
  // The paragraph stands as JSON in the block's content, and the `hashtag` of a run has to take
  // the place of its placeholder.
  const paragraph = JSON.stringify({ text: "Buy \ufffc", characterRuns });
  expect(compose("apple-notes", {}, {}, "Shopping", paragraph)).toBe("Shopping\nBuy #bread");
});

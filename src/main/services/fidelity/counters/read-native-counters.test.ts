/*
 * Checks the counters from the stored text to the finished numbers, on a temporary vault with real
 * block rows. The table goes through count, which writes its blocks as entries without a
 * container, reads the counters back and drops the zeros. The last test builds its rows by hand,
 * because it needs one block inside another.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { NORMALIZED_COUNT_KEYS, type NormalizedCounts } from "./normalized-counts.ts";
import { readNativeCounters } from "./read-native-counters.ts";

type Entity = { type?: string; subtype?: string; variant?: string; properties?: object };

/** Counts the blocks with these metadata, and leaves out what there is none of. */
function count(...all: readonly (object | string)[]): Partial<NormalizedCounts> {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", {
    guid: "notes",
    datasource: addRow(vault, "datasource", {}),
  });
  // A text goes in as it stands, which is how the table can store broken JSON; objects are
  // serialised first.
  for (const metadata of all) {
    const text = typeof metadata === "string" ? metadata : JSON.stringify(metadata);
    addRow(vault, "block", { datastore, container: null, is_entry: 1, metadata: text });
  }
  const counts = readNativeCounters(vault.raw, "notes")!;
  // Comparing the key lists pins their order too, and shows that counters at zero are still there
  // before they are filtered out below.
  expect(Object.keys(counts)).toEqual(NORMALIZED_COUNT_KEYS);
  // A datastore that doesn't exist must give null, not a set of zeros.
  expect(readNativeCounters(vault.raw, "missing")).toBeNull();
  // Without the zeros a case names just what it expects, and a counter that rises unasked makes it
  // fail.
  return Object.fromEntries(Object.entries(counts).filter(([, value]) => value !== 0));
}

const about = (entity: Entity, more: object = {}) => ({ entity, ...more });

// Two of the sums, traced: the chat lists two participants and the mail names one mailbox twice in
// different case plus another, so 2 + 2 makes 4 participants. The first message holds two
// reactions without a number, which count 1 each, and the second holds one with count 3, so the
// reactions are 5. In the transcript, the turn without a speaker but with a time adds a second,
// unknown speaker.
it.each<[string, readonly (object | string)[], Partial<NormalizedCounts>]>([
  ["nothing", [], {}],
  ["what is damaged", ["{", "[]", "null", { entity: 5, component_entities: "x" }], {}],
  ["types however they are written", [about({ type: "Email" }), about({ type: "email" })], { emails: 2 }],
  [
    "more links than files",
    [about({ type: "File", subtype: "symlink" }), about({ subtype: "symlink" })],
    { symlinks: 2 },
  ],
  [
    "rows of a table before any other records",
    [about({ type: "record" }), about({ type: "record", subtype: "csv-row" }, { original: { a: 1, b: 2 } })],
    { rows: 1, columns: 2 },
  ],
  [
    "headings and list items among the paragraphs",
    [about({ variant: "heading-2" }), about({ variant: "list-item" }), about({ variant: "paragraph" })],
    { paragraphs: 3, headings: 1, listItems: 1 },
  ],
  [
    "uses of a hashtag, but a tag only once",
    [1, 2].map(() =>
      about({ type: "Post", properties: { hashtags: ["tea"], tags: ["tea"], engagement: {} } }),
    ),
    { posts: 2, hashtags: 2, tags: 1, engagementItems: 2 },
  ],
  [
    "people of chats and mails",
    [
      about({ type: "Conversation", properties: { participants: ["Ann", "Bob"] } }),
      about({
        type: "Email",
        properties: { from: "Ann <ann@example.org>", to: ["ANN@example.org", "c@example.org"] },
      }),
    ],
    { conversations: 1, emails: 1, participants: 4 },
  ],
  [
    "reactions that a message holds, one by one or by their number",
    [
      about({ type: "Message" }, { reactions: [{ sender: "Ann" }, { sender: "Bob" }] }),
      about({ type: "Message" }, { original: { reactions: [{ emoji: "👍", count: 3 }] } }),
    ],
    { messages: 2, reactions: 5 },
  ],
  [
    "alarms and repetitions of events",
    [
      about({
        type: "Event",
        properties: { reminders: '[{"at":5},{"at":9}]', is_recurring: true, location: " " },
      }),
    ],
    { calendarEvents: 1, alarms: 2, recurrenceRules: 1 },
  ],
  [
    "a photo that is only mentioned",
    [
      about({
        type: "Contact",
        properties: { has_photo: true, phones: ["1", null], organization: "Tea & Co" },
      }),
    ],
    { contacts: 1, contactPhotos: 1, contactPhones: 1, contactOrganizations: 1 },
  ],
  [
    "what somebody unknown says",
    [
      about({ type: "Conversation", subtype: "transcribed-speech" }),
      about({ type: "Turn", subtype: "speaker" }, { processed_data: { speaker: "Ann", timestamp: "0:01" } }),
      about({ type: "Turn", subtype: "speaker" }, { processed_data: { timestamp: "0:09" } }),
    ],
    {
      conversations: 1,
      transcripts: 1,
      segments: 2,
      speakers: 2,
      timestamps: 2,
      messages: 2,
      messageRoles: 2,
    },
  ],
  [
    "things that are listed in the block that holds them",
    [{ component_entities: [{ entity_type: "Image" }, { entity_type: "Bookmark" }, { role: "citation" }] }],
    { mediaComponents: 1, resourceLike: 1, links: 1, citations: 1 },
  ],
])("counts %s", (_, metadata, counts) => {
  expect(count(...metadata)).toEqual(counts);
});

it("counts the blocks below others, whatever they are", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", {
    guid: "notes",
    datasource: addRow(vault, "datasource", {}),
  });
  const metadata = '{"entity":{"type":"Note"}}';
  const container = addRow(vault, "block", { datastore, container: null, is_entry: 1, metadata });
  // Not an entry and inside the container, unlike the block above, though its metadata are the
  // same.
  addRow(vault, "block", { datastore, container, is_entry: 0, metadata });
  const counts = readNativeCounters(vault.raw, "notes");
  // Two rows are stored, yet blocks is 1, since the nested one alone adds to it. Notes is 1 for
  // the opposite reason: that sum takes entries only.
  expect(counts).toMatchObject({ blocks: 1, hierarchyEdges: 1, notes: 1 });
});

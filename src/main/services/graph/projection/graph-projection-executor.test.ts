/*
 * Runs the projection on vaults made by graphVault and compares the relations and table rows that
 * result. The first tests cover what is read from metadata and how several sources meet in one
 * account; the later ones cover repeats, changes, deletions and renames. Each test fills its own
 * vault with blocks first and then projects them by uid, since a projection reads the blocks from
 * the vault.
 */
import { expect, it } from "vitest";
import { mapMessageProperties } from "../../../features/import-v2/plugins/imessage/entities/message-entities.ts";
import { extractDocumentEntity } from "../../../features/import-v2/plugins/markdown/blocks/document-entity.ts";
import { extractAppleContactEntity } from "../../../features/import-v2/shared/address-book/extract-apple-contact-entity.ts";
import { type Entity, graphVault } from "../testing/graph-vault.ts";
import { GraphProjectionKind } from "./graph-projection-payload.ts";

const { ADDED, MODIFIED, DELETED } = GraphProjectionKind;

const mail = (properties: object) => ({ entity: { type: "Email", subtype: "received", properties } });
/**
 * Without a name the field is left out altogether, because spreading undefined adds nothing.
 */
const message = (sender: string, name?: string) => ({
  entity: { type: "Message", subtype: "direct", properties: { sender, ...(name && { sender_name: name }) } },
});

// Each row holds a title, the metadata of one block and the relations expected from it, with the
// block's uid in brackets at the end. What has no address gives no line: the "Exchange User" in
// cc, the empty piece after the last comma and the attendee "Somebody" are all passed over. The
// two Anns stay two accounts because their addresses differ.
it.each<[string, object, string[]]>([
  [
    "a mail",
    mail({
      from: "ann@x.org",
      from_name: "Ann Lee",
      to: "bob@x.org, Cleo <cleo@x.org>,",
      cc: ["Exchange User"],
      subject: "Lunch",
    }),
    [
      "Email uid SENT_BY Account Ann Lee <ann@x.org> (uid)",
      "Email uid SENT_TO Account Cleo <cleo@x.org> (uid)",
      "Email uid SENT_TO Account bob@x.org (uid)",
    ],
  ],
  ["a message of the user", message("self"), []],
  [
    "an event of namesakes",
    {
      entity: {
        type: "Event",
        properties: {
          title: "Dinner",
          location: "Luigi’s, upstairs",
          organizer: "mailto:ann@x.org",
          attendees: [
            ...["mailto:ann@x.org", "mailto:ann@y.org"].map((email) => ({ email, name: "Ann" })),
            { name: "Somebody" },
          ],
        },
      },
    },
    [
      "Event Dinner ATTENDED_BY Account Ann <ann@x.org> (uid)",
      "Event Dinner ATTENDED_BY Account Ann <ann@y.org> (uid)",
      "Event Dinner LOCATED_AT Place Luigi’s, upstairs (uid)",
      "Event Dinner ORGANIZED_BY Account Ann <ann@x.org> (uid)",
    ],
  ],
  [
    "a chat with code",
    {
      entity: { type: "Turn", properties: {} },
      component_entities: [
        { component_id: "code-0", entity_type: "Snippet", entity_properties: { language: "Python" } },
        { component_id: "no type" },
        null,
        "odd",
      ],
    },
    ["Snippet uid#code-0 USES_LANGUAGE Language python (uid)", "Turn uid CONTAINS Snippet uid#code-0 (uid)"],
  ],
  [
    "a work with the name of its author",
    { entity: { type: "Citation", properties: { title: "Ann", author: "Ann" } } },
    [],
  ],
  ["odd metadata", { entity: { type: "Email", properties: { from: 5, to: [null, {}] } } }, []],
])("reads the relations that %s tells", (_, metadata, expected) => {
  const { addBlock, project, relations } = graphVault();
  addBlock("uid", metadata);
  project(ADDED, ["uid"]);
  // The order counts in this comparison, so a new row must list its lines in the order in which
  // relations() gives them.
  expect(relations()).toEqual(expected);
});

// The card writes the number with spaces and the message without, and the mail spells the address
// with a capital. Both pairs must still meet in one account each, or the lists would hold more
// accounts than these.
it("recognises across sources whom a message is from", () => {
  const { addBlock, project, relations } = graphVault();
  const contact = {
    fullName: "Ann Lee",
    phones: [{ number: "+49 171 2345678", label: "mobile" }],
    emails: [{ address: "ann@x.org", label: "home" }],
  };
  addBlock("card", extractAppleContactEntity(contact as never));
  // The metadata is made by the importer's own mapping, so a field that is renamed there shows up
  // here as a missing relation.
  const properties = mapMessageProperties(
    { handle_id: "+491712345678", is_from_me: 0, date: null } as never,
    undefined,
    "text",
  );
  addBlock("message", { entity: { type: "Message", properties } });
  addBlock("mail", mail({ from: "Ann@x.org" }));
  const note = { title: "Plan", body: "", bodyLength: 0, frontmatter: { tags: ["garden"] }, statistics: {} };
  addBlock("note", extractDocumentEntity(note as never));
  project(ADDED, ["card", "message", "mail", "note"]);
  expect(relations()).toEqual([
    "Contact Ann Lee REACHED_AT Account +49 171 2345678 (card)",
    "Contact Ann Lee REACHED_AT Account Ann@x.org (card)",
    "Document Plan ABOUT Topic garden (note)",
    "Email mail SENT_BY Account Ann@x.org (mail)",
    "Message message SENT_BY Account +49 171 2345678 (message)",
  ]);
});

it("adds nothing when the same blocks are projected again", () => {
  const { vault, addBlock, project } = graphVault();
  // A file name of a Mac, where the accent is a letter of its own.
  const uid = "cafe\u0301.md";
  addBlock(uid, message("ann", "Ann"));
  const count = () =>
    ["canonical_entity", "entity_alias", "relation_assertion", "assertion_evidence"].map(
      (table) => vault.all(`SELECT 1 FROM ${table}`).length,
    );
  // The count of processed blocks is that of the uids asked for, so "gone" is part of the 2
  // although no such block exists.
  expect(project(ADDED, [uid, "gone"])).toMatchObject({ processedBlocks: 2, assertionsWritten: 1 });
  const before = count();
  // A known assertion counts as written too. That is why the row counts below are what shows that
  // nothing was added.
  expect(project(ADDED, [uid])).toMatchObject({ assertionsWritten: 1 });
  expect(count()).toEqual(before);
});

it("retracts what a block no longer says, and takes it up again", () => {
  const { vault, addBlock, changeBlock, project } = graphVault();
  const toBoth = mail({ to: ["ann@x.org", "bob@x.org"] });
  addBlock("mail", toBoth);
  project(ADDED, ["mail"]);
  // With the id and the first time in the list, the last comparison holds only if the retracted
  // row itself becomes active again. A new row in its place would fail.
  const list = () => vault.all("SELECT id, status, first_observed_at FROM relation_assertion ORDER BY id");
  const before = list();
  changeBlock("mail", mail({ to: ["bob@x.org"] }));
  // The one upserted is the relation to bob, which was known already; the one retracted is the
  // relation to ann.
  expect(project(MODIFIED, ["mail"])).toMatchObject({ upserted: 1, retracted: 1, vanished: 0 });
  // A retraction leaves the entities alone: the mail, ann and bob are still there.
  expect(vault.all("SELECT 1 FROM canonical_entity")).toHaveLength(3);
  changeBlock("mail", toBoth);
  expect(project(MODIFIED, ["mail"])).toMatchObject({ upserted: 2, retracted: 0 });
  expect(list()).toEqual(before);
});

// Runs a fixed sequence of additions, changes and deletions, then projects the surviving blocks
// into an empty vault. Both must list the same relations, so anything left over from an earlier
// state of a block fails the test.
it("is after many changes what a fresh projection of the same blocks would be", () => {
  const changed = graphVault();
  const people = ["ann@x.org", "bob@x.org", "cleo@x.org", "+491712345678"];
  const describe = (seed: number): { entity: Entity } | object => {
    const one = people[seed % 4]!;
    // Never the same person as the first: the two places in the list could only agree if twice the
    // seed were odd. Seed 2, for example, gives places 2 and 3.
    const other = people[(seed * 7 + 1) % 4]!;
    if (seed % 11 === 0) return { entity: null };
    if (seed % 3 === 0) return message(one);
    return mail({ from: one, to: seed % 5 === 0 ? undefined : [other] });
  };
  const blocks = new Map<string, object>();
  let seed = 1;
  for (let round = 0; round < 12; round += 1) {
    const diff = { [ADDED]: [] as string[], [MODIFIED]: [] as string[], [DELETED]: [] as string[] };
    // Each round takes every third block: round 0 takes 0, 3, up to 18, and round 1 takes 1, 4, up
    // to 19. In twelve rounds each block has four turns.
    for (let uid = round % 3; uid < 20; uid += 3) {
      // The product stays below 2^53, so it is exact and each run goes through the same sequence.
      seed = (seed * 48271) % 2147483647;
      const sourceUid = `block-${uid}`;
      const metadata = describe(seed);
      if (!blocks.has(sourceUid)) {
        changed.addBlock(sourceUid, metadata);
        diff[ADDED].push(sourceUid);
      } else if (seed % 4 === 0) {
        changed.deleteBlock(sourceUid);
        blocks.delete(sourceUid);
        diff[DELETED].push(sourceUid);
        // Going on to the line after the branches would put the block back into the map. Left out
        // of it, the block counts as added at its next turn.
        continue;
      } else {
        changed.changeBlock(sourceUid, metadata);
        diff[MODIFIED].push(sourceUid);
      }
      blocks.set(sourceUid, metadata);
    }
    // All blocks of the round have changed by now, so each kind is projected against the state at
    // the end of the round.
    for (const kind of [ADDED, MODIFIED, DELETED]) changed.project(kind, diff[kind]);
  }

  const fresh = graphVault();
  for (const [sourceUid, metadata] of blocks) fresh.addBlock(sourceUid, metadata);
  fresh.project(ADDED, [...blocks.keys()]);
  // Keeps the comparison below from passing because both lists are empty.
  expect(fresh.relations().length).toBeGreaterThan(5);
  expect(changed.relations()).toEqual(fresh.relations());
  const unfounded = `SELECT 1 FROM relation_assertion WHERE status = 'active'
    AND id NOT IN (SELECT assertion_id FROM assertion_evidence)`;
  expect(changed.vault.all(unfounded)).toEqual([]);
});

it.each([
  ["is known by its name alone", {}],
  ["has an address", { emails: [{ address: "ann@x.org" }], email: "ann@x.org" }],
])("keeps the entity of a renamed block that %s", (_, properties) => {
  const { vault, addBlock, project } = graphVault();
  const card = {
    entity: { type: "Contact", properties: { full_name: "Ann Lee", organization: "Acme", ...properties } },
  };
  addBlock("old", card);
  project(ADDED, ["old"]);
  const entities = () => vault.all("SELECT id, entity_kind FROM canonical_entity ORDER BY id");
  const before = entities();
  expect(before).toHaveLength(2);
  // The vault holds a single block, so the statement needs no condition.
  vault.run("UPDATE block SET source_uid = 'new'");
  // The former names are keyed by the present one: "new" was "old".
  project(MODIFIED, ["new"], { new: "old" });
  expect(entities()).toEqual(before);
  expect(vault.all("SELECT 1 FROM canonicalization_suggestion")).toEqual([]);
});

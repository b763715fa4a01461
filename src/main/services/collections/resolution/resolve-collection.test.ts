/*
 * Checks the resolving of collections through the registered actions, on a vault in which single
 * letters are the source ids of blocks. The tests follow a reading from its texts and receipt to
 * the marking of vanished items, and compare what different callers are shown. As resolving may
 * mark items in the vault, the order of calls within a test matters; beforeEach starts new
 * collections for every test.
 */
import { beforeEach, expect, it } from "vitest";
import type { CollectionItem } from "../../../../../shared/collections/collection-record.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { AGENT, agentOf, type Caller, USER } from "../../block-navigation/testing/start-vault-actions.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import { findRestOfCollection, projectCollection } from "../actions/project-collection.ts";
import type { ResolvedCollection } from "../collection-service.ts";
import { startCollections, VAULT } from "../testing/start-collections.ts";
import { markVanishedItems } from "./mark-vanished-items.ts";

let collections: Awaited<ReturnType<typeof startCollections>>;

beforeEach(async () => {
  collections = await startCollections();
});

/**
 * An action that fails throws here. A refusal by the collections themselves comes back as data
 * with success false, so that tests can compare its error.
 */
async function resolve(guid: string, { ctx, surface }: Caller = USER, offset = 0) {
  const request = { vaultId: VAULT, guid, offset };
  const result = await collections.actions.invoke("collection.resolve", request, ctx, { surface });
  if (!result.success) throw new Error(result.error.message);
  return result.data as ResolvedCollection;
}

const listTexts = (resolved: ResolvedCollection) =>
  resolved.success ? resolved.projectionSources.map(({ content }) => content) : resolved.error;

it("gives the texts in their order, and marks what has vanished once", async () => {
  const { addBlocks, addCollection, events, service } = collections;
  addBlocks("ac");
  // The letters take positions 0 to 3; x and y have no blocks, so they are the gaps at 1 and 3.
  const { id, guid } = await addCollection("cxay");
  const first = await resolve(guid);
  expect(listTexts(first)).toEqual(["Text of c", "Text of a"]);
  expect(first).toMatchObject({
    tombstones: [
      { blockSourceUid: "x", position: 1, reason: "liveness-gap" },
      { blockSourceUid: "y", position: 3, reason: "liveness-gap" },
    ],
    receipt: {
      liveRequested: 4,
      projected: 2,
      tombstoned: 2,
      omitted: 0,
      counts: { selected: 2, narrowed: 0 },
    },
  });
  // Two events for each vanished item, then one for the resolving: five in all.
  const told = ["collection:block-tombstoned", "datagrid:cache:invalidate"];
  expect(events.map(([type]) => type)).toEqual([...told, ...told, "collection:resolved"]);
  expect(events[0]![1]).toMatchObject({
    collectionId: id,
    collectionGuid: guid,
    blockSourceUid: "x",
    vaultId: VAULT,
  });

  events.length = 0;
  // A block that returns doesn't revive its item: x stays tombstoned until it is added to the
  // collection again, and then comes last instead of at its old position 1.
  addBlocks("x");
  const tombstones = [{ reason: "membership-tombstone" }, { reason: "membership-tombstone" }];
  expect(await resolve(guid)).toMatchObject({ tombstones, receipt: { liveRequested: 2 } });
  expect(events.map(([type]) => type)).toEqual(["collection:resolved"]);
  await service.addBlock(VAULT, id, "x");
  expect(listTexts(await resolve(guid))).toEqual(["Text of c", "Text of a", "Text of x"]);
});

it("calls a mail by its subject, and gives it with its sender", async () => {
  const { addBlocks, addCollection, vault } = collections;
  addBlocks("a");
  const properties = { from: "ann@example.org" };
  const metadata = JSON.stringify({ entity: { type: "Email", properties } });
  vault.run("UPDATE block SET content = 'Roof', metadata = ?", metadata);
  const { guid } = await addCollection("a");
  expect(await resolve(guid)).toMatchObject({
    projectionSources: [{ title: "Roof", content: expect.stringMatching(/^From: .*\nSubject: Roof/) }],
  });
});

it("says of which entries there is more to read", async () => {
  const { addBlocks, addCollection, notes, vault } = collections;
  addBlocks("abcd");
  const idOf = (uid: string) =>
    vault.get<{ _id: number }>("SELECT _id FROM block WHERE source_uid = ?", uid)!._id;
  // The children meet the limits in different ways: b's is longer than the 4000 characters allowed
  // for an entry, c's is short, and d's turn comes when the room is spent.
  for (const [uid, content] of Object.entries({ b: "x".repeat(5000), c: "Short", d: "Unread" })) {
    addRow(vault, "block", { content, container: idOf(uid), datastore: notes });
  }
  // Of the room of 200,000, a takes 9 + 200 characters and b 4011 + 200, which leaves 195,580. The
  // text of c overdraws that, so d gives its own line alone and says that it goes on.
  vault.run("UPDATE block SET content = ?, ctime = 0 WHERE source_uid = 'c'", "y".repeat(200_000));
  const { guid } = await addCollection("abcd");
  const resolved = await resolve(guid);
  expect(resolved).toMatchObject({
    projectionSources: [
      { content: "Text of a" },
      { content: expect.stringMatching(/^Text of b\n\nx{4000}$/), goesOn: true },
      { content: expect.stringMatching(/y\n\nShort$/) },
      { content: "Text of d", goesOn: true },
    ],
  });
  const { text, structuredContent } = projectCollection(resolved, () => true)!;
  expect(text.match(/To read the rest: [^\]]*/g)).toEqual([
    `To read the rest: vault.getDocument, rootId ${idOf("b")}.`,
    `To read the rest: vault.getDocument, rootId ${idOf("d")}.`,
  ]);
  const json = JSON.stringify(structuredContent);
  // toSource leaves out null alone, so the 0 gets as far as projectCollection, which is expected
  // to drop it.
  expect(json).not.toContain('"ctime":0');
  const findRest = (end: string) =>
    findRestOfCollection(json.slice(0, json.indexOf(end)), { guid, offset: 1 });
  // Counted from offset 1, two entries came whole before the cut in c, so reading resumes at 3
  // with c itself.
  expect(findRest("yyy")).toBe(`guid ${guid}, offset 3`);
  // When the cut falls in the very first entry, resuming at the same offset could end there again;
  // so it goes on at 2 and points to the document for that entry.
  expect(findRest("Text of a")).toMatch(
    /offset 2, and for the entry before that vault\.getDocument, rootId \d+$/,
  );
  // With d first in line, the room is still whole and its child is read too. Projected counts the
  // skipped entries as well.
  expect(await resolve(guid, USER, 3)).toMatchObject({
    projectionSources: [{ content: "Text of d\n\nUnread" }],
    owners: [{}],
    receipt: { projected: 4 },
  });
});

it("keeps callers to their datastores", async () => {
  const { addBlocks, addCollection, addDatastore, notes, vault } = collections;
  const mails = addDatastore();
  addBlocks("ab");
  // Source id b now exists in both datastores. The block in mails must not stand in for the one in
  // notes: the item is expected to be left out at position 0.
  addBlocks("bc", mails);
  addBlocks("d", mails);
  const { guid } = await addCollection("bcd");
  const seen = await resolve(guid, agentOf(mails));
  expect(seen).toMatchObject({
    projectionSources: [{ title: "Text of c", content: "Text of c" }, { content: "Text of d" }],
    owners: [{ datastoreId: String(mails) }, { datastoreId: String(mails) }],
    omittedItems: [{ blockSourceUid: "left-out:0", status: "denied", reason: "outside-effective-authority" }],
    tombstones: [],
    receipt: { counts: { selected: 0, narrowed: 2, denied: 1, omitted: 1 } },
  });
  expect(listTexts(await resolve(guid, AGENT))).toBe("scope-required");

  // The datastore is the right one, but the scope names another vault, so nothing may be shown.
  const elsewhere = agentOf(notes);
  elsewhere.ctx.updatePath("capabilities", "data", "datastoreScope", {
    ...elsewhere.ctx.capabilities.data.datastoreScope!,
    vaultId: "vault-2b",
  });
  expect(listTexts(await resolve(guid, elsewhere))).toEqual([]);
  // What a caller may not see must not be marked as vanished.
  expect(vault.all("SELECT 1 FROM vault_collection_item WHERE state <> 'live'")).toEqual([]);
});

// The object holds the columns of b's datastore. The agent's scope names ids 1 and 2, so that
// ai_access and not the scope decides about b.
it.each<[string, Caller, object, string[]]>([
  ["the user", USER, { ai_access: "denied" }, ["Text of a", "Text of b"]],
  ["a program outside", { ...USER, surface: "mcp" }, { ai_access: "denied" }, ["Text of a"]],
  ["an agent", agentOf(1, 2), { ai_access: "denied" }, ["Text of a"]],
  ["anybody who comes during a deletion", USER, { status: "deleting" }, ["Text of a"]],
])(
  "shows to %s what is open to them, and takes nothing else for vanished",
  async (_, caller, values, texts) => {
    const { addBlocks, addCollection, addDatastore } = collections;
    addBlocks("a");
    addBlocks("b", addDatastore(values));
    const { guid } = await addCollection("ab");
    const resolved = await resolve(guid, caller);
    expect(listTexts(resolved)).toEqual(texts);
    expect(resolved).toMatchObject({ tombstones: [] });
  },
);

it("names to agents and programs outside only what they may read", async () => {
  const { actions, addBlocks, addCollection, addDatastore, vault } = collections;
  addBlocks("a");
  addBlocks("b", addDatastore({ ai_access: "denied" }));
  const { id, guid } = await addCollection("bxa");
  const read = async ({ ctx, surface }: Caller) => {
    const request = { vaultId: VAULT, collectionId: id };
    const result = await actions.invoke("collection.read", request, ctx, { surface });
    const { liveItems, tombstonedItems } = (result as { data: Record<string, CollectionItem[]> }).data;
    return [...liveItems!, ...tombstonedItems!].map(({ blockSourceUid }) => blockSourceUid);
  };
  const outside: Caller = { ...USER, surface: "mcp" };
  // Reading marks nothing, so x is still among the live items, nameless because it has no block.
  expect(await read(outside)).toEqual(["left-out:0", "left-out:1", "a"]);
  expect(await resolve(guid, outside)).toMatchObject({
    omittedItems: [{ blockSourceUid: "left-out:0", position: 0 }],
    tombstones: [{ blockSourceUid: "left-out:1", position: 1 }],
  });
  // That it has vanished is noted all the same.
  expect(vault.all("SELECT block_source_uid FROM vault_collection_item WHERE state = 'tombstoned'")).toEqual([
    { block_source_uid: "x" },
  ]);
  expect(await read(AGENT)).toEqual(["left-out:0", "a", "left-out:1"]);
  expect(await read(USER)).toEqual(["b", "a", "x"]);
});

it("marks no block that has come back since the collection was read", async () => {
  const { addBlocks, addCollection, service, vault } = collections;
  const { id } = await addCollection("xy");
  const read = await service.readCollection(VAULT, id);
  if (!read.success) throw new Error(read.error);
  const gap = { reason: "liveness-gap", tombstonedAt: 1 } as const;
  const tombstones = read.liveItems.map((item) => ({ ...item, ...gap }));
  // The block comes back between reading and marking: the list still calls x a gap, but the update
  // looks for the block again and leaves the item live.
  addBlocks("x");
  const userVault: Pick<UserVault, "id" | "write"> = { id: VAULT, write: async (work) => work(vault) };
  const marked = await markVanishedItems(userVault, { collection: read.collection, tombstones });
  expect(marked).toMatchObject([{ blockSourceUid: "y", position: 1, collectionId: id }]);
});

it("marks nothing while the content of the vault changes", async () => {
  const { guid } = await collections.addCollection("x");
  const gate = getVaultCommitGate();
  // While the gate is held, the gap is reported but not marked. Had it been marked, x would stay
  // away after its block returns, and the last expectation would fail.
  await gate.acquire(VAULT, "manual");
  try {
    expect(await resolve(guid)).toMatchObject({ tombstones: [{ reason: "liveness-gap" }] });
  } finally {
    // Tests share the vault's id, so a gate left held would keep later ones from marking.
    gate.release(VAULT);
  }
  collections.addBlocks("x");
  expect(listTexts(await resolve(guid))).toEqual(["Text of x"]);
});

it("names no collection that isn't there", async () => {
  expect(await resolve("nobody")).toEqual({ success: false, error: "Collection not found" });
});

/*
 * Checks which entries of a collection end up in the context for a model, and what the answer says
 * about those that don't. Each test fills a fresh set of collections and calls hydrate through a
 * helper with preset arguments. The cases go from access and scope, through budgets too small for
 * everything, to the reasons given when nothing can be read.
 */
import { expect, it } from "vitest";
import { addRow } from "../../../../../database/vault/testing/temp-vault.ts";
import { startCollections, VAULT } from "../../../../collections/testing/start-collections.ts";
import { type CollectionContextRequest, hydrateCollectionContext } from "./hydrate-collection-context.ts";

/**
 * The details are spread last, so a test names only what differs from a run with a budget of 1000
 * and every tool at hand.
 */
async function openCollections() {
  const collections = await startCollections();
  const hydrate = (collectionGuid: string, details: Partial<CollectionContextRequest> = {}) =>
    hydrateCollectionContext({
      collectionService: collections.service,
      vaultId: VAULT,
      collectionBudget: 1000,
      collectionGuid,
      executionId: "e-1",
      hasTool: () => true,
      ...details,
    });
  return { ...collections, hydrate };
}

it("gives a model the texts of a collection that the run may read", async () => {
  const { addBlocks, addCollection, addDatastore, hydrate, notes } = await openCollections();
  addBlocks("ab");
  addBlocks("s", addDatastore({ ai_access: "denied" }));
  addBlocks("m", addDatastore());
  // Of the five entries, b, a and m are selected, s is omitted because its datastore denies
  // access, and x is tombstoned because no such block was added.
  const { guid } = await addCollection("bsamx");
  const all = await hydrate(guid);
  expect(all).toMatchObject({ selected: 3, omitted: 1, tombstoned: 1, reason: "resolved" });
  // The order is that of the collection, not of creation, and the numbering has no gap where s was
  // left out.
  expect(all?.renderedContext).toMatch(/N1.*Text of b.*N2.*Text of a.*N3.*Text of m/s);
  expect(all?.renderedContext).not.toContain("Text of s");
  expect(Object.keys(all?.citationMap ?? {})).toEqual(["N1", "N2", "N3"]);

  // Only a and b lie in the notes datastore, so m now joins s among the omitted.
  const effectiveScopeParams = { datastoreIds: [notes] };
  const narrowed = await hydrate(guid, { effectiveScopeParams });
  expect(narrowed).toMatchObject({ selected: 2, omitted: 2 });
  expect(narrowed?.owners).toHaveLength(2);
  // A range that starts now leaves out all four existing blocks; x isn't counted with them.
  const timeRange = { start: Date.now() };
  const none = await hydrate(guid, { effectiveScopeParams: { timeRange } });
  expect(none).toMatchObject({ selected: 0, omitted: 4, renderedContext: "", reason: "all-omitted" });
});

it("tells a small model how to read what had no room", async () => {
  const { addBlocks, addCollection, hydrate } = await openCollections();
  addBlocks("abcd");
  const { guid } = await addCollection("abcd");
  // This budget has room for the first entry only, so reading goes on at offset 1.
  const few = await hydrate(guid, { collectionBudget: 100 });
  expect(few?.renderedContext).toMatch(/Text of a.*the rest: collection\.resolve, guid \S+, offset 1\.]$/s);
  // Without the tool, the notice must not point to it.
  const untold = await hydrate(guid, { collectionBudget: 100, hasTool: () => false });
  expect(untold?.renderedContext).toMatch(/Text of a.*\n\n\[Only a part stands here\.\]$/s);
});

it("reads as many entries as the budget holds, and says of which it is only a part", async () => {
  const { addCollection, addBlocks, hydrate, notes, vault } = await openCollections();
  // Sixty consecutive code units give sixty distinct one-character names.
  const uids = String.fromCharCode(...Array.from({ length: 60 }, (_, index) => 0x4e00 + index));
  addBlocks(uids);
  // The highest id is the block added last, so both children hang below the collection's final
  // entry.
  const last = vault.get<{ _id: number }>("SELECT max(_id) AS _id FROM block")!._id;
  const below = (content: string) => ({ content, container: last, datastore: notes });
  addRow(vault, "block", { ...below("The rent is 900."), sequence: 0 });
  // 500 repeats of 10 characters make 5000, too long to be shown whole here.
  addRow(vault, "block", { ...below("So be it. ".repeat(500)), sequence: 1 });
  const { guid } = await addCollection(uids);
  const read = await hydrate(guid, { collectionBudget: 10_000 });
  expect(read?.renderedContext).toMatch(
    new RegExp(
      `The rent is 900.*So be it\\. .*\\[Only a part .* vault.getDocument, rootId ${last}\\.\\]`,
      "s",
    ),
  );
  // Two pieces mean that the notice occurs exactly once: one entry alone is cut short.
  expect(read?.renderedContext.split("Only a part")).toHaveLength(2);
});

it("says why there is nothing to read", async () => {
  const { addCollection, hydrate } = await openCollections();
  const empty = await addCollection("");
  // No blocks were added for x and y, so both count as tombstoned.
  const vanished = await addCollection("xy");
  expect(await hydrate(empty.guid)).toMatchObject({ reason: "no-live-blocks" });
  expect(await hydrate(vanished.guid)).toMatchObject({ reason: "all-omitted", tombstoned: 2 });
  expect(await hydrate("unknown")).toMatchObject({ reason: "not-found" });
  // A budget of zero is reported ahead of the empty collection, and the text still tells where to
  // start reading.
  expect(await hydrate(empty.guid, { collectionBudget: 0 })).toMatchObject({
    reason: "budget-zero",
    renderedContext: expect.stringContaining(`collection.resolve, guid ${empty.guid}, offset 0.`),
  });
  // The explicit undefined overrides the helper's vault; without one there is no answer at all,
  // not even a reason.
  expect(await hydrate(empty.guid, { vaultId: undefined })).toBeUndefined();
  // A rejecting service must turn into a reason, not into a rejection of hydrate.
  const resolveCollection = async () => Promise.reject(new Error("Broken"));
  expect(await hydrate(empty.guid, { collectionService: { resolveCollection } })).toMatchObject({
    reason: "backend-error",
  });
});

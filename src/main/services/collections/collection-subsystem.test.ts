/*
 * Sends requests through the channels that the window uses and compares the answers, the events
 * that went out and the state of the vault. Each test calls startCollections for a subsystem of
 * its own, and its helpers lay down blocks and collections before anything is asked. The last test
 * leaves the channels aside and looks at the action registry after a shutdown and after a start
 * that failed.
 */
import { expect, it } from "vitest";
import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import { testAction } from "../action-registry/testing/test-action.ts";
import { startCollections, VAULT } from "./testing/start-collections.ts";

const {
  CREATE,
  CREATE_WITH_ITEMS,
  SAVE,
  DELETE,
  UPDATE_WORKSPACE_LAYOUT,
  ADD_BLOCK,
  ADD_BLOCKS,
  MARK_VANISHED,
} = CollectionIpcChannel;
const BOTH = ["collections", "collection-items"];

it("tells of a collection and its items once they are there", async () => {
  const { ask, events } = await startCollections();
  // Spreads to a, b, a. The repeated uid is counted once, hence the itemCount of 2 below.
  const answer = await ask(CREATE_WITH_ITEMS, { name: "Trip", orderedBlockUids: [..."aba"] });
  expect(answer).toMatchObject({ success: true, itemCount: 2, collection: { createdByActor: "user-1" } });
  expect(events).toMatchObject([
    ["collection:created", { collectionId: 1, name: "Trip", vaultId: VAULT }],
    ["collection:saved", { collectionId: 1, itemCount: 2 }],
    ["datagrid:cache:invalidate", { database: VAULT, entities: BOTH, ids: ["1"], operation: "insert" }],
  ]);
});

// Rows hold the end of the title, the channel, the request and the exact event types in order.
// Collection 1 is the one added in the body, and 9 stands for one that does not exist.
it.each([
  ["nothing of a layout", UPDATE_WORKSPACE_LAYOUT, { collectionId: 1, layout: {} }, []],
  ["nothing of a collection that was gone already", DELETE, { collectionId: 9 }, []],
  ["of a deletion", DELETE, { collectionId: 1 }, ["collection:deleted", "datagrid:cache:invalidate"]],
  [
    "of a block",
    ADD_BLOCK,
    { collectionId: 1, blockSourceUid: "a" },
    ["collection:block-added", "datagrid:cache:invalidate"],
  ],
  [
    "only the window of a missing collection",
    SAVE,
    { collectionId: 9, orderedBlockUids: [] },
    ["datagrid:cache:invalidate"],
  ],
])("tells %s", async (_, channel, request, expected) => {
  const { addCollection, ask, events } = await startCollections();
  // The row that expects no events also shows that this helper adds its collection without telling
  // anyone.
  await addCollection("");
  expect(await ask(channel, request)).toMatchObject({ success: true });
  expect(events.map(([type]) => type)).toEqual(expected);
});

it("marks the items whose blocks are gone, and tells of each once", async () => {
  const { addBlocks, addCollection, ask, events, listPositions } = await startCollections();
  // Only a and c get a block while the collection names a, b and c, so b at position 1 is the
  // vanished one. The others keep their positions, which leaves the gap in "a0 c2".
  addBlocks("ac");
  const { id: collectionId } = await addCollection("abc");
  expect(await ask(MARK_VANISHED, { collectionId })).toEqual({ success: true, vanishedCount: 1 });
  expect(listPositions(collectionId)).toBe("a0 c2");
  expect(await ask(MARK_VANISHED, { collectionId })).toEqual({ success: true, vanishedCount: 0 });
  const told = events.filter(([type]) => type === "collection:block-tombstoned");
  expect(told.map(([, data]) => data)).toMatchObject([{ blockSourceUid: "b", vaultId: VAULT }]);
});

it("adds an entry that has moved to another source, though nobody has looked yet what is gone", async () => {
  const { addBlocks, addCollection, addDatastore, ask, service, vault } = await startCollections();
  addBlocks("a");
  const { id: collectionId } = await addCollection("a");
  // The item still counts as live here, because no request has marked it as vanished.
  vault.run("DELETE FROM block");
  const datastoreId = addDatastore();
  addBlocks("a", datastoreId);
  const orderedBlockUids = [{ blockSourceUid: "a", datastoreId }];
  expect(await ask(ADD_BLOCKS, { collectionId, orderedBlockUids })).toMatchObject({ addedCount: 1 });
  // The array must match in length too, so the old entry may not remain beside the new one.
  expect(await service.readCollection(VAULT, collectionId)).toMatchObject({ liveItems: [{ datastoreId }] });
});

it("says what is wrong with a request, and does nothing", async () => {
  const { ask, events, vault } = await startCollections();
  expect(await ask(CREATE, { name: " " })).toEqual({ success: false, error: "A collection needs a name" });
  expect(vault.all("SELECT 1 FROM vault_collection")).toEqual([]);
  expect(events).toEqual([]);
});

it("takes its actions back when it ends, and when its start has failed", async () => {
  const { actions, createSubsystem, subsystem } = await startCollections();
  const list = () => actions.discover({ domain: "collection" }).map(({ id }) => id);
  // createCollectionActions sets this domain on thirteen definitions, so adding or removing one
  // there changes the number.
  expect(list()).toHaveLength(13);
  await subsystem.shutdown();
  expect(list()).toEqual([]);

  // Occupies an id that the next subsystem wants. After its shutdown this entry must be the only
  // one left: a failed start takes back its own actions and not those of others.
  actions.register(testAction({ id: "collection.delete" }));
  const next = createSubsystem();
  await expect(next.initialize()).rejects.toThrow("already registered");
  await next.shutdown();
  expect(list()).toEqual(["collection.delete"]);
});

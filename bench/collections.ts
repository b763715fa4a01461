// A collection of ten thousand blocks, picked from all over a vault of a million. Each request of the window should be
// done within 100 ms. A list of twice that length, which has grown from a single entry, may take twice as long to change.
import Database from "better-sqlite3";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import {
  appendItems,
  deleteItems,
  deleteItemsExcept,
  moveItem,
  placeItems,
} from "../src/main/services/collections/records/collection-items.ts";
import { readItems } from "../src/main/services/collections/resolution/read-items.ts";
import { VaultReaders } from "../src/main/services/data-grid/reader/vault-readers.ts";
import { READS_EVERYTHING } from "../src/main/services/reading-scope/reading-scope.ts";
import { prepareVault } from "./support/prepared-vault.ts";
import { reportAgainstGoal as report } from "./support/report-against-goal.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const ITEMS = 10_000;
/** For agents, who read all of it at once. */
const TEXTS_GOAL_MS = 500;
const LONG_LIST = 2;
const LONG_LIST_ITEMS = 20_000;
const LONG_LIST_GOAL_MS = 200;

// SQLite plans by what it has counted last, and the collections of real vaults were short when that happened.
const COLLECTIONS = `
  INSERT INTO vault_collection (guid, name, created_by_actor, ctime, mtime)
    VALUES ('all-over', 'All over', 'ada', 1, 1), ('grown', 'Grown', 'ada', 1, 1);
  INSERT INTO vault_collection_item (collection_id, block_source_uid, position, added_at, added_by_actor)
    VALUES (${LONG_LIST}, 'entry-0', 0, 1, 'ada');
  ANALYZE vault_collection_item;
  INSERT INTO vault_collection_item (collection_id, block_source_uid, position, added_at, added_by_actor)
    SELECT 1, source_uid, row_number() OVER (ORDER BY _id * 7919 % 1000003) - 1, 1, 'ada'
    FROM block WHERE _id % ${Math.floor(BLOCKS / ITEMS)} = 0;`;

const path = prepareVault("collections", BLOCKS, COLLECTIONS);
const vault = new QueryConnection(new Database(path));
vault.raw.pragma("foreign_keys = ON");
const readers = new VaultReaders();
const reading = { collectionId: 1, reader: READS_EVERYTHING };
const blockUids = readItems(vault, reading).map(({ blockSourceUid }) => blockSourceUid);
const write = (work: () => unknown) => async () => void vault.transaction(work);

await report("read its items", () => readers.read(path, "collectionItems", reading));
await report("list all collections", () => readers.read(path, "listedCollections", {}));
const request = { vaultId: "vault-1", guid: "all-over", scope: { reader: READS_EVERYTHING } };
await report("read its texts", () => readers.read(path, "governedCollection", request), TEXTS_GOAL_MS);
await report(
  "add a block",
  write(() => appendItems(vault, { collectionId: 1, blocks: [blockUids[5]!], actorId: "ada" })),
);
await report(
  "move the last item to the top",
  write(() => moveItem(vault, 1, ITEMS, 0)),
);
await report(
  "save it in another order",
  write(() => {
    blockUids.reverse();
    deleteItemsExcept(vault, 1, blockUids);
    placeItems(vault, { collectionId: 1, blocks: blockUids, actorId: "ada" });
  }),
);
const entries = Array.from({ length: LONG_LIST_ITEMS }, (_, place) => `entry-${place}`);
vault.transaction(() => placeItems(vault, { collectionId: LONG_LIST, blocks: entries, actorId: "ada" }));
await report(
  "move an entry of a long list",
  write(() => moveItem(vault, LONG_LIST, LONG_LIST_ITEMS, 0)),
  LONG_LIST_GOAL_MS,
);
await report(
  "remove an entry of a long list",
  write(() => deleteItems(vault, LONG_LIST, [entries.shift()!])),
  LONG_LIST_GOAL_MS,
);
await readers.shutdown();
vault.raw.close();

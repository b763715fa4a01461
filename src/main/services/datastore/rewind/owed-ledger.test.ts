import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { createRawDatastoreMetadataKv } from "../datastore-metadata-kv.ts";
import {
  buildOwedLedgerEntry,
  listOwedRewindEntries,
  markOwedColumnDone,
  parseOwedLedgerEntry,
  stillOwedColumns,
  writeOwedLedgerEntry,
} from "./owed-ledger.ts";

const STORED = { blockCount: 4, eventSequence: 7, importId: "attempt", reaugmentTempDbPath: "/diff.sqlite" };

const entryOf = (newEventSequence: number, graphEnabled: boolean) =>
  buildOwedLedgerEntry({
    newEventSequence,
    blockCount: 4,
    blocksAdded: 1,
    blocksModified: 2,
    blocksDeleted: 4,
    embeddingEnabled: true,
    graphEnabled,
    importId: `attempt-${newEventSequence}`,
    reaugmentTempDbPath: "/diff.sqlite",
  })!;

it("owes each kind of derived data until it is done, and then forgets the rewind", () => {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", { name: "Mail" });
  const mail = addRow(vault, "datastore", { guid: "mail", datasource });
  const notes = createRawDatastoreMetadataKv(vault.raw);
  writeOwedLedgerEntry(notes, mail, entryOf(10, true));
  writeOwedLedgerEntry(notes, mail, entryOf(9, false));
  notes.write(mail, "derived-state-owed:11", "damaged");
  expect(listOwedRewindEntries(vault.raw, mail)).toEqual([entryOf(9, false), entryOf(10, true)]);

  const rest = markOwedColumnDone(notes, mail, 10, "embedding");
  expect(rest && stillOwedColumns(rest)).toEqual(["graph"]);
  expect(markOwedColumnDone(notes, mail, 10, "graph")).toBeNull();
  expect(markOwedColumnDone(notes, mail, 9, "embedding")).toBeNull();
  expect(listOwedRewindEntries(vault.raw, mail)).toEqual([]);
});

it.each([
  [{ graph: "owed" }, { blocksAdded: 0, blocksModified: 0, blocksDeleted: 4 }],
  [
    { blocksDeleted: "many", blocksAdded: 3 },
    { blocksAdded: 3, blocksModified: 0, blocksDeleted: 4 },
  ],
  [{ graph: "later" }, null],
  [{ importId: "" }, null],
  [{ blockCount: null }, null],
])("reads an entry with %j", (fields, expected) => {
  const entry = parseOwedLedgerEntry(JSON.stringify({ ...STORED, ...fields }));
  if (expected) expect(entry).toMatchObject(expected);
  else expect(entry).toBeNull();
});

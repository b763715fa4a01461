import { expect, it } from "vitest";
import { clearReferences } from "./clear-references.ts";
import { addRow, tempVault } from "./testing/temp-vault.ts";

it("leaves nothing behind that refers to rows that go, in whatever table", () => {
  const vault = tempVault();
  vault.run(
    "CREATE TABLE note (_id INTEGER PRIMARY KEY, block INTEGER REFERENCES block(_id) ON DELETE CASCADE)",
  );
  vault.run("CREATE TABLE line (note INTEGER REFERENCES note ON DELETE CASCADE)");
  vault.run("CREATE TABLE idea (text TEXT, note INTEGER REFERENCES note(_id) ON DELETE SET NULL)");
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  for (const _id of [1, 2]) {
    addRow(vault, "block", { _id, datastore });
    addRow(vault, "note", { _id: 10 + _id, block: _id });
    addRow(vault, "line", { note: 10 + _id });
    addRow(vault, "idea", { text: `of ${_id}`, note: 10 + _id });
  }
  vault.run("PRAGMA foreign_keys = OFF");

  clearReferences(vault, "block", { condition: "_id = ?", parameters: [1] });
  vault.run("DELETE FROM block WHERE _id = 1");

  expect(vault.all("SELECT * FROM note")).toEqual([{ _id: 12, block: 2 }]);
  expect(vault.all("SELECT * FROM line")).toEqual([{ note: 12 }]);
  expect(vault.all("SELECT * FROM idea")).toEqual([
    { text: "of 1", note: null },
    { text: "of 2", note: 12 },
  ]);
  expect(vault.all("PRAGMA foreign_key_check")).toEqual([]);
});

it("finds by an index what refers to a block, since there can be millions of rows", () => {
  const searches = tempVault().all(
    `SELECT owner.name, reference."from" FROM sqlite_master AS owner
     JOIN pragma_foreign_key_list(owner.name) AS reference
     WHERE owner.type = 'table' AND reference."table" = 'block' AND NOT EXISTS (
       SELECT 1 FROM pragma_index_list(owner.name) AS list JOIN pragma_index_info(list.name) AS part
       WHERE part.seqno = 0 AND part.name = reference."from" AND NOT list.partial)`,
  );
  expect(searches).toEqual([]);
});

import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { readEntry } from "./read-entry.ts";

it("reads a long table once when that is the entry", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const add = (content: string, blockType: string, container: number | null) => {
    const values = { content, metadata: JSON.stringify({ processed_data: { blockType } }), ctime: 0 };
    return { ...values, _id: addRow(vault, "block", { datastore, container, ...values }) };
  };
  const table = add("Honey\t5\nMilk\t2", "table", null);
  for (const row of table.content.split("\n")) add(row, "table-row", table._id);
  expect(readEntry(vault, table, { reader: { isForAi: true }, mostChars: 5 })).toBe(table.content);
});

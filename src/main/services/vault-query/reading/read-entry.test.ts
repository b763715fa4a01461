import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { joinRepetitions } from "./find-repetitions.ts";
import { readBeginningOfEntry } from "./read-entry.ts";

it("reads an appointment of Outlook without what is kept of it for programs", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const add = (content: string, metadata: object, container: number | null) => {
    const values = { content, metadata: JSON.stringify(metadata), ctime: 0 };
    return { ...values, _id: addRow(vault, "block", { datastore, container, ...values }) };
  };
  const properties = { startDate: "2024-03-01T09:00:00.000Z", location: "Town hall" };
  const choir = add("Choir", { entity: { type: "Event", properties } }, null);
  const raw = { processed_data: { blockType: "calendar-details" } };
  const { _id } = add("Start: 2024-03-01T09:00:00.000Z\nLocation: Town hall", raw, choir._id);
  expect(readBeginningOfEntry(vault, choir, { reader: { isForAi: true }, mostChars: 100 }).text).toMatch(
    /^Choir\nWhen: Fri, 1 March 2024.*\nWhere: Town hall$/,
  );
  // Whoever looks for the place finds the appointment.
  expect(joinRepetitions(vault, [_id, choir._id])).toEqual([choir._id]);
});

it("reads a long table once when that is the entry", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const add = (content: string, blockType: string, container: number | null) => {
    const values = { content, metadata: JSON.stringify({ processed_data: { blockType } }), ctime: 0 };
    return { ...values, _id: addRow(vault, "block", { datastore, container, ...values }) };
  };
  const table = add("Honey\t5\nMilk\t2", "table", null);
  for (const row of table.content.split("\n")) add(row, "table-row", table._id);
  expect(readBeginningOfEntry(vault, table, { reader: { isForAi: true }, mostChars: 5 })).toEqual({
    text: table.content,
    goesOn: false,
    restAt: 1,
  });
});

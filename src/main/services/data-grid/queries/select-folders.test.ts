/*
 * Runs the list query and the tree query on the same small set of blocks and checks how they treat
 * what holds entries. There is a folder that is no entry and a calendar that is one. The list has
 * to drop both and keep what lies in them, while the tree keeps the calendar as the way to a found
 * event.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";
import { WORDS_FIELD } from "./found-entries.ts";
import { WITHOUT_FOLDERS_FIELD } from "./select-folders.ts";
import { executeBlocksTreeChildrenUiQuery } from "./tree-children.ts";

const FOLDER = JSON.stringify({ shape: ["structural", "container", "folder"] });

function vaultOfHarbours() {
  const vault = tempVault();
  const json = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };
  const [files, calendars] = ["filesystem", "ics-calendar"].map((name) =>
    addRow(vault, "datastore", { datasource: addRow(vault, "datasource", { name }) }),
  );
  // What is given in values comes last and so wins over the defaults. An mtime of 1 counts as
  // known, since 0 stands for a missing time.
  const add = (content: string, datastore: number | undefined, values: object) =>
    addRow(vault, "block", { content, datastore, mtime: 1, ...json, ...values });
  const container = add("Harbour", files, { is_boundary: 1, metadata: FOLDER });
  const letter = add("Letter", files, { is_boundary: 1, is_entry: 1, container });
  add("The harbour is full.", files, { container: letter });
  const calendar = add("Harbour calendar", calendars, { is_boundary: 1, is_entry: 1 });
  add("Harbour walk", calendars, { is_entry: 1, container: calendar });
  add("Dentist", calendars, { is_entry: 1, container: calendar });
  return vault;
}

// Four texts contain "harbour", but the folder and the calendar drop out, which leaves two. Letter
// stays although it contains a block. Expected names are in sorted order, as the rows are sorted
// before they are compared.
it.each([
  [{ field: "content", operator: "contains", value: "harbour" }, ["Harbour walk", "The harbour is full."]],
  [
    { field: "editedTime", operator: "gte", value: 1 },
    ["Dentist", "Harbour walk", "Letter", "The harbour is full."],
  ],
  [{ field: "isEntry", operator: "eq", value: true }, ["Dentist", "Harbour walk", "Letter"]],
])("a list without folders has only what lies in them (%j)", (filter, expected) => {
  const filters = [{ field: WITHOUT_FOLDERS_FIELD, operator: "eq", value: true }, filter];
  const { rows, total } = executeBlocksUiQuery(vaultOfHarbours(), filters, [], {});
  expect(rows.map(({ content }) => content).toSorted()).toEqual(expected);
  expect(total).toBe(expected.length);
});

it("words lead to an event in its calendar", () => {
  const filters = [
    { field: "navTreeOnly", operator: "eq", value: true },
    { field: WORDS_FIELD, operator: "contains", value: "walk" },
  ];
  // Each read fills a new vault. The id from the first read still fits in the second because both
  // are filled in the same order.
  const read = (scopeKind: "top-level" | "children", parentId: number | null) =>
    executeBlocksTreeChildrenUiQuery(
      vaultOfHarbours(),
      filters,
      [],
      {},
      { scopeKind, parentIds: [parentId] },
    );
  const { rows, foundCount } = read("top-level", null);
  expect([rows, foundCount]).toMatchObject([[{ content: "Harbour calendar", treeFoundCount: 1 }], 1]);
  expect(read("children", rows[0]!._id).rows).toMatchObject([{ content: "Harbour walk" }]);
});

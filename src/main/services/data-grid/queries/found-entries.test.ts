/*
 * Runs the same search for words through the children of the tree and through the table, and
 * expects the same entries in the same order from both. The words may be spread over an entry's
 * title, its people and the blocks beneath it. Two datastores hold similar words, so a search that
 * left its datastore would show.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";
import { WORDS_FIELD } from "./found-entries.ts";
import { executeBlocksTreeChildrenUiQuery } from "./tree-children.ts";

const NAVIGATION = { field: "navTreeOnly", operator: "eq", value: true };
const ENTRIES = { field: "isEntry", operator: "eq", value: true };

it("a list or table keeps the entries that the search finds in it, in its own order", () => {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", {});
  const [mails, notes] = [1, 2].map(() => addRow(vault, "datastore", { datasource }));
  const json = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };
  // Title and people lie in the entry's own row, each text in a block beneath it.
  const add = (datastore: number | undefined, title: string, texts: readonly string[], people = "") => {
    const entry = { datastore, content: title, property_text: people, is_boundary: 1, is_entry: 1, ...json };
    const container = addRow(vault, "block", entry);
    for (const content of texts) addRow(vault, "block", { datastore, content, container, ...json });
  };
  add(mails, "Lisbon flat", ["Hello,", "we arrive late.", "The door code is 4711."]);
  add(mails, "Door handles", ["No code"]);
  add(mails, "The code of Lisbon's door", []);
  add(mails, "Bei uns", ["Es regnet in München"], "Ada Löwe");
  add(notes, "munchen", ["lowe"]);
  add(notes, "Lisbon", ["door", "code"]);

  const list = (value: string, datastore = mails) => {
    const isHere = { field: "datastoreId", operator: "eq", value: datastore };
    const filters = [isHere, { field: WORDS_FIELD, operator: "contains", value }];
    const sorts = [{ field: "content", direction: "asc" }] as const;
    const scope = { scopeKind: "top-level", parentIds: [null] } as const;
    const { rows } = executeBlocksTreeChildrenUiQuery(vault, [NAVIGATION, ...filters], sorts, {}, scope);
    const table = executeBlocksUiQuery(vault, [ENTRIES, ...filters], sorts, {});
    expect(table.rows.map(({ _id }) => _id)).toEqual(rows.map(({ _id }) => _id));
    return rows.map(({ content }) => content);
  };
  // "Lisbon flat" has the door code only in its third text and still counts; "Door handles" lacks
  // Lisbon.
  expect(list("lisbon door code")).toEqual(["Lisbon flat", "The code of Lisbon's door"]);
  // Accents don't matter: one word is found in a text, the other among the people.
  expect(list("munchen lowe")).toEqual(["Bei uns"]);
  expect(list("lisbon NOT flat")).toEqual(["The code of Lisbon's door"]);
  // Here each of the three words stands in a different block.
  expect(list("lisbon door code", notes)).toEqual(["Lisbon"]);
});

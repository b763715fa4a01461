/*
 * Builds small nested entries in a temporary vault and checks, through the `beginningOf` filter of
 * the block list, which text counts as an entry's beginning. Each case gives a tree of texts with
 * the content expected, or undefined where no row may come back.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";

/** A text with what lies in it. */
type Part = readonly [text: string, parts?: readonly Part[], more?: Readonly<Record<string, unknown>>];

const ENTRIES: Readonly<Record<string, readonly [entry: Part, beginning: string | undefined]>> = {
  "a mail": [["Ferries", [["Ferries", [["When do we leave?"], ["Bo"]]]]], "When do we leave?"],
  "a note that is called by its first line": [["To buy", [["To buy:"], [""], ["Milk"]]], "Milk"],
  "a conversation": [
    ["Hello", [["Be kind.", [], { metadata: '{"shape":["chat","turn","message","system"]}' }], ["Hi there"]]],
    "Hi there",
  ],
  "a note with front matter": [["Kyoto", [["---\ntags: [a]\n---"], ["Inns"]]], "Inns"],
  "what holds only other entries": [["Calendar", [["Birthday", [["At noon"]], { is_entry: 1 }]]], undefined],
};

it.each(Object.entries(ENTRIES))("finds how %s begins", (_kind, [entry, beginning]) => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", { name: "mbox" }) });
  const json = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };
  // A row is added before its parts, as they need its id for `container`; their index becomes the
  // `sequence` by which they are read. `more` is spread last, so that a case can set metadata or
  // `is_entry` itself.
  const add = ([content, parts = [], more]: Part, container: number | null, sequence = 0): number => {
    const row = { datastore, content, container, sequence, annotations_text: content, ...json, ...more };
    const id = addRow(vault, "block", row);
    for (const [index, part] of parts.entries()) add(part, id, index);
    return id;
  };
  const filters = [{ field: "beginningOf", operator: "in", value: [add(entry, null)] }];
  const { rows } = executeBlocksUiQuery(vault, filters, [], {});
  expect(rows.map(({ content }) => content)).toEqual(beginning === undefined ? [] : [beginning]);
});

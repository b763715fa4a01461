import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";

it("finds a phrase in a document as a search does, and nowhere else", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const add = (content: string, container: number | null, property_text = "") =>
    addRow(vault, "block", {
      datastore,
      content,
      property_text,
      container,
      root_id: container,
      id_path: "[]",
      annotations_blocks: "[]",
      annotations_marks: "[]",
      metadata: "{}",
    });
  const mail = add("The rent", null, "Gudrun Holz");
  add("The rent is fair", add("Another mail", null));
  const fair = add("I think the **rent** is\n**fair**.", mail);
  const long = add("Our long\u2011term plan for Zürich, as Gudrun said", mail);
  const find = (value: string) =>
    executeBlocksUiQuery(
      vault,
      [
        { field: "within", operator: "eq", value: mail },
        { field: "phrase", operator: "contains", value },
      ],
      [{ field: "_id", direction: "asc" }],
      { limit: 10, offset: 0 },
    ).rows.map(({ _id }) => _id);

  expect(["rent is fair", "long-term", "gudrun", "zurich", "is", "rent fair", 'the "rent'].map(find)).toEqual(
    [[fair], [long], [mail, long], [long], [fair], [], [mail, fair]],
  );
});

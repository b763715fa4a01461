/*
 * Follows folder covers from the stored previews through the tree query to the addresses the
 * window loads. It checks which bookmarks and previews count, in which order their pictures come,
 * and what happens when a picture cannot be resolved.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksTreeChildrenUiQuery } from "./tree-children.ts";
import { addressFolderCovers } from "./tree-cover-addresses.ts";

it("gives bookmark folders the pictures of their first bookmarks", async () => {
  const db = tempVault();
  const datastore = addRow(db, "datastore", { datasource: addRow(db, "datasource", {}) });
  const add = (container: number | null, metadata: object, sequence = 1) =>
    addRow(db, "block", {
      datastore,
      container,
      sequence,
      metadata: JSON.stringify(metadata),
      id_path: "[]",
      annotations_blocks: "[]",
      annotations_marks: "[]",
    });
  const folder = add(null, { entity: { type: "Collection", subtype: "bookmark-collection" } });
  add(null, { entity: { type: "Collection", subtype: "bookmark-collection" } });
  // The sequence, not the order of adding, decides: the bookmark of a.example has 1 and comes
  // before this one with 3.
  add(folder, { entity: { type: "Bookmark", properties: { url: "https://last.example" } } }, 3);
  add(folder, { shape: ["list", "item", "bookmark"], original: { url: "https://a.example" } }, 1);
  // Comes first by sequence and shares the address of a bookmark, but is a note and must give no
  // picture.
  add(folder, { entity: { type: "Note", properties: { url: "https://last.example" } } }, 0);
  const preview = (title: string, source_url: string, values: object = {}) => {
    addRow(db, "link_preview_resource", { sha256: title });
    const row = { id: title, title, source_url, status: "ready", image_resource_sha256: title, ...values };
    addRow(db, "link_preview", row);
  };
  preview("last", "https://last.example");
  preview("older", "https://a.example", { updated_at: 1, image_json: '{"alt":"A","localUri":"old"}' });
  // Matches through its normalized address only, and precedes the older preview because it was
  // updated later.
  preview("newer", "https://short.example", { updated_at: 2, normalized_url: "https://a.example" });
  // The latest of all, but its status rules it out.
  preview("dead", "https://a.example", { updated_at: 3, status: "not_found" });

  const scope = { parentIds: [null], scopeKind: "top-level" } as const;
  const { rows } = executeBlocksTreeChildrenUiQuery(db, [], [], {}, scope);
  const resolve = async (sha256: string) => {
    if (sha256 === "last") throw new Error("unreadable");
    return `kestrune://local/${sha256}`;
  };
  const [filled, empty] = await addressFolderCovers(rows, resolve);
  // Before addressing there are three covers: newer, older and last. The resolver throws for the
  // last, which leaves two.
  expect(rows[0]?.bookmarkFolderCoverImages).toHaveLength(3);
  // The stored "old" address of the second cover must not survive; only its alternative text does.
  expect(filled?.bookmarkFolderCoverImages).toEqual([
    { sha256: "newer", title: "newer", localUri: "kestrune://local/newer" },
    { sha256: "older", title: "older", alt: "A", localUri: "kestrune://local/older" },
  ]);
  expect(empty).not.toHaveProperty("bookmarkFolderCoverImages");
  const [unresolved] = await addressFolderCovers(rows, undefined);
  expect(unresolved).not.toHaveProperty("bookmarkFolderCoverImages");
});

/*
 * Runs the metadata notes against a temporary vault, with two datastores sharing a key to show
 * that their values stay apart.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../database/vault/testing/temp-vault.ts";
import { createRawDatastoreMetadataKv, listDatastoreMetadataByPrefix } from "./datastore-metadata-kv.ts";

it("keeps notes on each datastore and finds those with a common beginning", () => {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", { name: "Mail" });
  const [letters, bills] = ["letters", "bills"].map((guid) =>
    addRow(vault, "datastore", { guid, datasource }),
  );
  const notes = createRawDatastoreMetadataKv(vault.raw);
  notes.write(letters!, "owed_%:7", "first");
  notes.write(letters!, "owed_%:7", "second");
  // As a `LIKE` pattern, "owed_%:" followed by "%" would match this key too; the listing below
  // must take both signs literally.
  notes.write(letters!, "owed-x:8", "another");
  notes.write(bills!, "owed_%:7", "third");

  expect(notes.read(letters!, "owed_%:7")).toBe("second");
  expect(listDatastoreMetadataByPrefix(vault.raw, letters!, "owed_%:")).toEqual([
    { key: "owed_%:7", value: "second" },
  ]);

  notes.remove(letters!, "owed_%:7");
  // Removing a key that was never stored must pass without an error.
  notes.remove(letters!, "never written");
  expect(notes.read(letters!, "owed_%:7")).toBeNull();
  expect(notes.read(bills!, "owed_%:7")).toBe("third");
});

import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import { hasOtherSettings, keepSettings, readKeptSettings } from "./kept-settings.ts";

it("remembers what the user has decided last, but no place and no mode", () => {
  const vault = tempVault();
  const metadata = createQueryBuilderDatastoreMetadataKv(vault);
  const notes = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const keep = (pluginConfig: Record<string, unknown>) =>
    keepSettings(metadata, notes, { datasourceName: "applenotes", pluginConfig });
  expect(readKeptSettings(metadata, notes)).toEqual({});
  keep({ includeDeleted: true, attachmentSizeLimit: 5, backup: true, databasePath: "/old/notes" });
  const isOther = (pluginConfig: Record<string, unknown>) =>
    hasOtherSettings(metadata, notes, { datasourceName: "applenotes", pluginConfig });
  expect([{}, { includeDeleted: true }, { includeDeleted: false }].map(isOther)).toEqual([
    false,
    false,
    true,
  ]);
  keep({ includeDeleted: false });
  keep({});
  expect(readKeptSettings(metadata, notes)).toEqual({ includeDeleted: false, attachmentSizeLimit: 5 });
});

/*
 * Adds the tables for import quality reports and link previews, and later removes reports whose
 * datastore is gone. The preview tables are dropped in the reverse of the order in which they are
 * created.
 */
import { hasTable } from "../../../migration/table-changes.ts";
import { importQuality } from "../../schema/import-quality-tables.ts";
import { linkPreview, linkPreviewResource } from "../../schema/link-preview-tables.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { analyze, createStrictTable, dropTables } from "../schema-changes.ts";

export const createImportQuality = defineVaultMigration({
  version: 13,
  description: "Quality reports of imports",
  up: (connection) => createStrictTable(connection, importQuality),
});

export const createLinkPreviews = defineVaultMigration({
  version: 22,
  description: "Previews of links",
  up(connection) {
    createStrictTable(connection, linkPreviewResource);
    createStrictTable(connection, linkPreview);
    analyze(connection, "link_preview_resource", "link_preview");
  },
  down: (connection) => dropTables(connection, "link_preview", "link_preview_resource"),
});

/** Until then they stayed when their datastore was deleted, and named up to 50 of its entries each. */
export const dropReportsOfDeletedDatastores = defineVaultMigration({
  version: 42,
  description: "Quality reports go with the source of which they tell",
  up(connection) {
    // Without the table there is nothing to tidy, and the DELETE would fail.
    if (!hasTable(connection, "import_quality")) return;
    // If the vault has no datastores, NOT IN holds for each report and the table is emptied.
    connection.run("DELETE FROM import_quality WHERE datastore_guid NOT IN (SELECT guid FROM datastore)");
  },
});

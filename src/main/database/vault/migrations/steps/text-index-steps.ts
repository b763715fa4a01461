/*
 * Takes the full-text index from its first form to the present one. Versions 1, 6 and 10 build the
 * early index; versions 39, 40 and 43 merely drop it, so a vault passing through them does not pay
 * for indexes that would soon be replaced. Version 45 then stores the renewed texts and builds the
 * index once.
 */
import { addMissingColumns } from "../../../migration/table-changes.ts";
import { dropBlockFullText } from "../../schema/drop-block-full-text.ts";
import { VAULT_INDEXES } from "../../schema/vault-indexes.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { rebuildEarlyFullText } from "./early-full-text.ts";
import { nameSourcesOfItems } from "./organisation-steps.ts";
import { renewSearchedWords, renewTextIndex } from "./renew-searched-words.ts";

export const indexBlockText = defineVaultMigration({
  version: 1,
  description: "Full-text index over blocks",
  up: (connection) => rebuildEarlyFullText(connection),
});

export const readIndexedTextFromBlocks = defineVaultMigration({
  version: 6,
  description: "The full-text index reads its text from the blocks",
  up: (connection) => rebuildEarlyFullText(connection),
});

export const indexBlockProperties = defineVaultMigration({
  version: 10,
  description: "Entity properties of blocks are searchable",
  up(connection) {
    // Must precede the rebuild, which includes `property_text` only if the column exists.
    addMissingColumns(connection, "block", ["property_text TEXT NOT NULL DEFAULT ''"]);
    // Version 45 fills it.
    rebuildEarlyFullText(connection);
  },
  // The column stays in `block` after going back, so the default would index it again; naming the
  // columns prevents that.
  down: (connection) => rebuildEarlyFullText(connection, ["annotations_text"]),
});

export const indexReadableText = defineVaultMigration({
  version: 39,
  description: "Notes and articles are found by what one reads in them, not by their markup",
  // Version 45 builds it anew, as for the next steps.
  up: (connection) => void dropBlockFullText(connection),
});

export const indexWhatPeopleSearch = defineVaultMigration({
  version: 40,
  description: "Searches find what somebody wrote, each text once",
  up(connection) {
    dropBlockFullText(connection);
    // Unlike the text index, these two indexes are created here and not left to version 45.
    connection.run(VAULT_INDEXES.idx_block_table_part);
    connection.run(VAULT_INDEXES.idx_block_instruction);
  },
});

export const readMessagesOfX = defineVaultMigration({
  version: 43,
  description: "Links in messages from X are read as where they lead",
  up: (connection) => void dropBlockFullText(connection),
});

/** The index `idx_block_misread_text` stays: the version before can read no entry without it, if somebody goes back to that. */
export const findWhatIsShown = defineVaultMigration({
  version: 45,
  description: "Entries are found by what is shown of them, and items of collections know their source",
  renewsTextIndex: true,
  up(connection) {
    nameSourcesOfItems(connection);
    // Dropped before the texts are renewed: the update trigger of an early index would otherwise
    // run for each changed block.
    dropBlockFullText(connection);
    renewSearchedWords(connection);
    // Reads the stored texts, so it has to wait until renewSearchedWords has written the last of
    // them.
    renewTextIndex(connection);
  },
});

/*
 * Tests the schema comparison against real databases: a new vault and a migrated one must show no
 * drift, and a damaged one must show exactly what was taken away.
 */
import { expect, it } from "vitest";
import { earlyVault } from "../../database/vault/migrations/testing/open-vault.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../database/vault/schema/vault-schema-version.ts";
import { tempVault } from "../../database/vault/testing/temp-vault.ts";
import { compareVaultSchema, readExpectedVaultSchema, readVaultSchema } from "./verify-vault-schema.ts";

it("finds what a vault lacks, and nothing in new or migrated ones", () => {
  const expected = readExpectedVaultSchema();
  const sound = { missingTables: [], missingColumns: [], missingIndexes: [] };
  const vault = tempVault();
  expect(compareVaultSchema(expected, readVaultSchema(vault.raw))).toEqual(sound);
  const migrated = earlyVault(CURRENT_VAULT_SCHEMA_VERSION);
  expect(compareVaultSchema(expected, readVaultSchema(migrated.raw))).toEqual(sound);

  // Dropping the table takes its two indexes along, so they are expected as missing too. Its
  // columns aren't listed one by one, and the additional table goes unreported.
  vault.raw.exec(`
    DROP TABLE inbox_candidate;
    DROP INDEX idx_block_datastore;
    ALTER TABLE tag DROP COLUMN color;
    CREATE TABLE more (x)`);
  expect(compareVaultSchema(expected, readVaultSchema(vault.raw))).toEqual({
    missingTables: ["inbox_candidate"],
    missingColumns: ["tag.color"],
    missingIndexes: ["idx_block_datastore", "idx_inbox_candidate_fastpath", "idx_inbox_candidate_sha"],
  });
});

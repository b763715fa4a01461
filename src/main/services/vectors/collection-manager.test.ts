import { expect, it } from "vitest";
import { CollectionManager, extractVaultId } from "./collection-manager.ts";

const VAULT = "550e8400-e29b-11d4-a716-44665544000f";
const manager = new CollectionManager();

it.each([VAULT, `vault-${VAULT}`, VAULT.toUpperCase()])("names a collection of the vault %s", (vaultId) => {
  const name = manager.resolve(vaultId, "blocks");
  expect(name).toBe(`v-${VAULT}-blocks`);
  expect(manager.resolve(vaultId, "blocks")).toBe(name);
});

it.each([
  [
    `VAULT-${VAULT}`,
    "blocks",
    "INVALID_VAULT_ID",
    `Invalid vault ID format: VAULT-${VAULT}. Expected UUID v4.`,
  ],
  ["vault-../x", "chunks", "INVALID_VAULT_ID", "Invalid vault ID format: ../x. Expected UUID v4."],
  [
    VAULT,
    "chunks",
    "INVALID_COLLECTION_TYPE",
    "Invalid collection type: 'chunks'. Must be one of: blocks, resources, annotations",
  ],
])("names nothing for %s and %s", (vaultId, type, code, message) => {
  expect(() => manager.resolve(vaultId, type)).toThrow(expect.objectContaining({ code, message }));
});

it("reads what a name tells", () => {
  expect(extractVaultId(`v-${VAULT.toUpperCase()}-any_word`)).toBe(VAULT);
  expect(extractVaultId("blocks.text.768")).toBeNull();
  expect(manager.extractCollectionType(`v-${VAULT}-annotations`)).toBe("annotations");
  expect(manager.extractCollectionType(`v-${VAULT}-chunks`)).toBeNull();
});

/*
 * Runs the name check over a table of names, each with its exact message, or null for a usable
 * one.
 */
import { expect, it } from "vitest";
import { MAX_VAULT_NAME_LENGTH, validateVaultName } from "./validate-vault-name.ts";

const FORBIDDEN = 'Vault name cannot contain / \\ : * ? " < > |';

// Length counts after trimming: the third name has 102 characters, 100 without its spaces, and
// passes.
it.each([
  ["   ", "Vault name cannot be empty"],
  ["a".repeat(MAX_VAULT_NAME_LENGTH + 1), `Vault name cannot exceed ${MAX_VAULT_NAME_LENGTH} characters`],
  [` ${"a".repeat(MAX_VAULT_NAME_LENGTH)} `, null],
  ["a\u0000b", "Vault name contains invalid characters"],
  ["a:b", FORBIDDEN],
  ["a\\b", FORBIDDEN],
  ["...", "Vault name cannot be only dots"],
  ["Übersicht 2.0 写真", null],
])("judges the vault name %j", (name, expected) => {
  expect(validateVaultName(name)).toBe(expected);
});

/*
 * Pins down how migrations are planned: how a description becomes an id, that versions run from 1
 * without gaps, and which step is costliest. The definitions serve only for planning, so executing
 * one answers with a refusal and changes nothing.
 */
import { describe, expect, it } from "vitest";
import { listVaultMigrationDefinitions, toMigrationDefinition } from "./migration-definition.ts";

describe("planning", () => {
  it.each([
    { description: "Faster search, for everybody!", id: "vault-v3-faster-search-for-everybody" },
    {
      description: "A text that goes on and on far beyond any use",
      id: "vault-v3-a-text-that-goes-on-and-on-far-beyond-an",
    },
    { description: "?!", id: "vault-v3-" },
  ])("knows the migration $description as $id", ({ description, id }) => {
    // The slug alone is cut at 40 characters, here in the middle of "any". A description of
    // nothing but signs leaves it empty, and the id ends in a hyphen.
    expect(toMigrationDefinition({ version: 3, description, upgrade: () => {} }).id).toBe(id);
  });

  it("gives each step the number after the one before", () => {
    const versions = listVaultMigrationDefinitions().map(({ version }) => version);
    const advice = `No number may be missing or there twice: the newest step is number ${versions.length}`;
    expect(versions, advice).toEqual(versions.map((_, index) => index + 1));
  });

  it("copies a vault before its blocks are rewritten, which is by far the longest step", async () => {
    const definitions = listVaultMigrationDefinitions();
    // Weight 50 stands well clear of the next, 10, so the order among equal weights doesn't matter
    // here.
    const rebuild = definitions.toSorted((a, b) => b.weight - a.weight)[0]!;
    expect(rebuild).toMatchObject({ version: 8, weight: 50, requiresBackup: true, isTransactional: false });
    expect(await rebuild.execute()).toMatchObject({ success: false, error: { code: "ADAPTER_PLACEHOLDER" } });
  });
});

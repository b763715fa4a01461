/*
 * Checks where the numeric id of a datastore comes from: first the import's metadata, then a
 * look-up by guid in a temporary vault, and undefined when both give nothing.
 */
import { expect, it } from "vitest";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { resolveDatastoreNumericIdForRegionReconcile } from "./resolve-region-datastore.ts";

it("finds the datastore of which a part is imported, or nothing", () => {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", { name: "project" });
  const datastore = addRow(vault, "datastore", { guid: "garden", datasource });
  const resolve = (input: Partial<ImportInput>) =>
    resolveDatastoreNumericIdForRegionReconcile(
      { importId: "one", input: input as ImportInput & { vaultId: string } },
      { connect: () => vault },
      OTelLoggerFactory.getLogger("kestrune.test"),
    );
  // The id in the metadata wins over the guid, and no row has to exist for it.
  expect(resolve({ metadata: { resolvedDatastoreNumericId: 7 }, datastoreId: "garden" })).toBe(7);
  expect(resolve({ datastoreId: "garden" })).toBe(datastore);
  // An unknown guid and a missing one both give undefined and don't throw.
  expect(resolve({ datastoreId: "gone" })).toBeUndefined();
  expect(resolve({})).toBeUndefined();
});

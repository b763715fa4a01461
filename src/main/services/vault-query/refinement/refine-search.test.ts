import { expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { AGENT, startVaultActions, USER } from "../../block-navigation/testing/start-vault-actions.ts";
import { createRefineSearchAction } from "./create-refine-search-action.ts";

it("narrows what was found to what the caller may see and wants", async () => {
  const { addBlock, addDatastore, ask, notes, registry, vault } = await startVaultActions((parts) => [
    createRefineSearchAction(parts),
  ]);
  const day = 86_400_000;
  const old = addBlock("An old CAFE\u0301", { mtime: day });
  const young = addBlock("A new café", { mtime: 3 * day });
  const other = addBlock("Something else", { mtime: 2 * day, datastore: addDatastore() });
  const secret = addBlock("A secret plan", {
    mtime: 4 * day,
    datastore: addDatastore({ ai_access: "denied" }),
  });
  const doomed = addBlock("A plan", { mtime: 5 * day, datastore: addDatastore({ status: "deleting" }) });
  const blockIds = [old, young, other, secret, doomed, 999];
  const refine = (details: object = {}, caller = USER) =>
    ask("vault.refineSearch", { blockIds, ...details }, caller);

  expect(await refine({ limit: 2 })).toMatchObject({
    matchingBlocks: [{ id: secret, matchedFilters: [] }, { id: young }],
    totalInput: 6,
    totalMatches: 4,
    appliedFilters: [],
    excludedCount: 0,
  });
  const filters = { contentContains: "Café", afterDate: "1970-01-02", beforeDate: "1970-01-04T00:00:00Z" };
  expect(await refine({ filters: { datastoreId: notes, ...filters } }, AGENT)).toMatchObject({
    matchingBlocks: [
      { id: young, matchedFilters: ["datastore", "afterDate", "beforeDate", "contentContains"] },
      { id: old, modifiedAt: "1970-01-02T00:00:00.000Z" },
    ],
    totalMatches: 2,
    excludedCount: 1,
  });
  expect(await refine({ filters: { datastoreId: 99 } }, AGENT)).toContain("There is no datastore 99 here.");

  const dentist = addBlock("Dentist", { mtime: 0, ctime: day, is_entry: 1 });
  const type = addRow(vault, "block_date_types", { type: "startDate" });
  addRow(vault, "block_dates", { block: dentist, type, date_value: 40.4 * day });
  const among = { blockIds: [old, dentist] };
  const onThatDay = { datedAfter: "1970-02-10", datedBefore: "1970-02-10" };
  expect(await refine({ ...among, filters: onThatDay })).toMatchObject({
    matchingBlocks: [{ id: dentist }],
    limitations: [],
  });
  expect(await refine({ ...among, filters: { beforeDate: "1970-03-01" } })).toMatchObject({
    matchingBlocks: [{ id: old }],
    limitations: ["undated-left-out"],
  });
  const chat = addBlock("A chat", { mtime: 90 * day, is_entry: 1 });
  const message = addBlock("A message of it", { mtime: 0, container: chat });
  expect(await refine({ blockIds: [message], filters: { beforeDate: "1970-03-01" } })).toMatchObject({
    excludedCount: 1,
    limitations: [],
  });

  const { sanitizeInputForReceipt, sanitizeOutputForReceipt } = registry.get("vault.refineSearch")!;
  const output = await refine({ filters: { datastoreId: notes, contentContains: "something" } });
  expect(sanitizeInputForReceipt?.({ filters: { contentContains: "something" } })).toEqual({
    filters: { contentContains: "[REDACTED]" },
  });
  expect(sanitizeOutputForReceipt?.(output)).toMatchObject({
    appliedFilters: [`datastore=${notes}`, "contains=[REDACTED]"],
  });
});

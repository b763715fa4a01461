/*
 * Checks which blocks an action gets to read, how much of each, and what is reported about the
 * rest. `hydrate` fills in a permissive request that each test narrows, and the vault is a table
 * of lengths, so the expected sizes can be added up by hand.
 */
import { expect, it } from "vitest";
import { buildScopeAuthority } from "../../../agent/memory/scope/build-scope-authority.ts";
import { applyBlockHydrationPolicy, type HydrationRequest } from "./apply-block-hydration-policy.ts";

/**
 * Content length by block id. An id that isn't listed, such as 9, is missing from the vault; block
 * 4 exists but lies in the hidden datastore.
 */
const LENGTHS: Readonly<Record<number, number>> = { 1: 80, 2: 50, 3: 10, 4: 10 };

const hydrate = (blockIds: readonly number[], limits: Partial<HydrationRequest> = {}) =>
  applyBlockHydrationPolicy({
    actionId: "augment.summarize",
    blockIds,
    vaultId: "vault-1",
    scopeAuthority: buildScopeAuthority({}),
    hiddenDatastoreIds: new Set([4]),
    loadBlocks: (ids) => new Map(ids.flatMap((id) => (id in LENGTHS ? [[id, block(id)]] : []))),
    ...limits,
  });

const block = (id: number) => ({
  id,
  sourceUid: `uid-${id}`,
  content: "x".repeat(LENGTHS[id]!),
  datastoreId: id,
  datastoreGuid: `guid-${id}`,
  followedGuid: `guid-${id}`,
});

const lengthsOf = ({ selected }: ReturnType<typeof hydrate>) =>
  selected.map(({ id, content }) => [id, content.length]);

// Block 1 uses 80 of the 100 characters, block 2 gets the remaining 20 of its 50, and block 3
// nothing. A trimmed block is counted as selected, too, so three blocks yield four decisions.
it("reads the first blocks whole, the next in part and the others not at all", () => {
  const hydrated = hydrate([1, 2, 3], { contentCharBudget: 100 });
  expect(lengthsOf(hydrated)).toEqual([
    [1, 80],
    [2, 20],
  ]);
  expect(hydrated.skipped).toMatchObject([{ reason: expect.stringContaining("100 character budget") }]);
  expect(hydrated.receipt).toMatchObject({
    inputBlockCount: 3,
    selectedCount: 2,
    trimmedCount: 1,
    tokenEstimate: 28,
    decisionCounts: [
      { reason: "content-budget-exhausted", count: 1 },
      { reason: "content-trimmed", count: 1 },
      { reason: "selected", count: 2 },
    ],
  });
  // The limit for a single block trims it even though the whole budget isn't used up.
  expect(lengthsOf(hydrate([1], { perBlockContentCharBudget: 12 }))).toEqual([[1, 12]]);
});

it("leaves out what is too much, hidden or gone", () => {
  // Blocks 9 and 4 don't use up the two places. Block 3 is asked for twice and takes both, so
  // block 2 is omitted. A hidden block is reported in the same words as a missing one, which
  // doesn't reveal that it exists.
  const { selected, skipped } = hydrate([9, 4, 3, 3, 2], { maxSelectedBlocks: 2 });
  expect(selected.map(({ id }) => id)).toEqual([3, 3]);
  expect(skipped.map(({ reason }) => reason)).toEqual([
    "Block 9 not found in vault.db",
    "Block 4 not found in vault.db",
    "Hydration policy selected the first 2 eligible blocks and omitted the rest",
  ]);
});

it("reads nothing without a right to", () => {
  const scopeAuthority = buildScopeAuthority({ deniedDimensions: ["datastore"] });
  // Fails the test if it is called at all: the right has to be checked before anything is loaded.
  // The repeated block 1 counts twice among the three denials.
  const loadBlocks = () => expect.fail("The vault was read");
  const { skipped, receipt } = hydrate([1, 1, 2], { scopeAuthority, loadBlocks });
  expect(skipped).toHaveLength(3);
  expect(receipt.decisionCounts).toEqual([{ reason: "scope-denied", count: 3 }]);
});

/*
 * Puts a table of questions to decideSlotState and compares the parts of each answer that matter.
 * The authorities come from the real buildScopeAuthority, so a change in how it tells "selected"
 * from "narrowed" shows here too.
 */
import { expect, it } from "vitest";
import { buildScopeAuthority } from "./build-scope-authority.ts";
import { decideSlotState, type SlotScopeQuestion } from "./decide-slot-state.ts";

const scope = { projectId: "7", datastoreIds: ["1", "2"] };
/**
 * Requested and effective params are the same, so no hash differs and the status is "selected".
 */
const selected = buildScopeAuthority({ requestedScopeParams: scope, effectiveScopeParams: scope });
/**
 * With nothing requested, the project and the datastores differ from the effective scope, which
 * makes this one "narrowed".
 */
const narrowed = buildScopeAuthority({ effectiveScopeParams: scope });
/**
 * Has no owner, so a row that doesn't add one, switch the block off or set its count to 0 ends in
 * a denial.
 */
const block: SlotScopeQuestion = {
  sourceType: "retrieval",
  authority: selected,
  selectedCount: 1,
  effectiveVaultId: "vault-1",
  effectiveScopeParams: scope,
};

// Owners mix forms on purpose: vault "1" has to match "vault-1", and the number 2 the datastore
// "2". The block outside in every respect names no datastore or datasource, and still violates
// both because the scope limits them.
it.each<[string, SlotScopeQuestion, object]>([
  ["what is switched off", { ...block, disabled: true }, { status: "disabled", boundaryDimensions: [] }],
  [
    "a search without hits",
    { ...block, selectedCount: 0 },
    { status: "omitted", reason: "not-yet-hydrated" },
  ],
  [
    "a part of the run",
    { sourceType: "prompt-layer", authority: narrowed },
    { status: "narrowed", reason: "narrowed-to-effective-authority" },
  ],
  ["a block of nowhere", block, { status: "denied", reason: "missing-owner-metadata" }],
  [
    "a block of a datastore in the scope",
    { ...block, owner: { vaultId: "1", datastoreId: 2 } },
    { status: "selected", reason: "within-effective-authority" },
  ],
  [
    "a block of another datastore",
    { ...block, owner: { datastoreId: "5" } },
    { status: "denied", reason: "outside-effective-authority", boundaryDimensions: ["datastore"] },
  ],
  [
    "a block that is outside in every respect",
    {
      ...block,
      effectiveScopeParams: { ...scope, datasourceIds: ["1"], tagIds: ["1"] },
      owner: { vaultId: "vault-2", projectId: 8, tagIds: ["2"] },
    },
    { boundaryDimensions: ["vault", "project", "datastore", "datasource", "tag"] },
  ],
  [
    "any block in a project that covers nothing",
    { ...block, owner: { datastoreId: "1" }, effectiveScopeParams: { projectId: "7", datastoreIds: [] } },
    { status: "denied", boundaryDimensions: ["datastore"] },
  ],
])("decides whether a model is shown %s", (_, question, expected) => {
  // Rows may leave out fields, but a list of dimensions that is given must match in full.
  expect(decideSlotState(question)).toMatchObject(expected);
});

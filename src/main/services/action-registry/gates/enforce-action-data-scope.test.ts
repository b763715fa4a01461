/*
 * Checks how an input is narrowed to the datastores of a scope, when it is refused instead, and
 * when it passes as it is. The cases go through one helper, which builds a context with nothing
 * but the scope in it. The actions are vault-scoped and read unless a case says otherwise.
 */
import { describe, expect, it } from "vitest";
import type { DatastoreScope } from "../../../database/context/datastore-scope.ts";
import type { ActionDataScopePolicy } from "../action-definition.ts";
import { enforceActionDataScope } from "./enforce-action-data-scope.ts";

const datastores = (...datastoreIds: unknown[]) => ({ type: "datastore-in", datastoreIds });
const PROJECT = { type: "project-eq", projectId: 3 };
const TEXT = { type: "text", text: "tax" };

function enforce(
  scopeIds: readonly string[] | undefined,
  input: unknown,
  dataScope?: ActionDataScopePolicy,
  sideEffectClass: "read" | "write" = "read",
) {
  // Without ids there is no scope at all, which sets no limit; an empty list is a scope that holds
  // nothing, and is refused.
  const datastoreScope = scopeIds && ({ datastoreIds: scopeIds } as DatastoreScope);
  const context = { capabilities: { data: { datastoreScope } } } as never;
  return enforceActionDataScope({ dataScope, sideEffectClass, vaultScoped: true }, input, context);
}

describe("enforceActionDataScope", () => {
  const byFilter = { kind: "datastore-predicate", field: "filter" } as const;

  it.each([
    {
      wanted: [datastores(9), TEXT, datastores(2, 3), PROJECT],
      got: [datastores(2), TEXT, PROJECT],
      requestedDatastoreIds: [2, 3],
    },
    { wanted: [TEXT], got: [datastores(1, 2), TEXT], requestedDatastoreIds: [] },
    { wanted: undefined, got: [datastores(1, 2)], requestedDatastoreIds: [] },
  ])("narrows $wanted", ({ wanted, got, requestedDatastoreIds }) => {
    // The fields beside the predicates are there to show that narrowing keeps them.
    const input = { limit: 5, filter: { any: true, predicates: wanted } };
    // The scope comes down to 1 and 2, without the duplicate and the empty id. Of two datastore
    // predicates the last counts, so 2 and 3 are asked for, 2 is left, and both are reported. The
    // narrowed predicate goes first, and the others keep their order.
    expect(enforce(["1", "2", "1", ""], input, byFilter)).toEqual({
      allowed: true,
      input: { limit: 5, filter: { any: true, predicates: got } },
      requestedDatastoreIds,
    });
  });

  it("drops the project where the action asks for that", () => {
    // Ids that aren't decimal stay strings, so "d2" comes back unchanged.
    const policy = { ...byFilter, stripProjectPredicate: true };
    expect(
      enforce(["d1", "d2"], { filter: { predicates: [PROJECT, datastores("d2")] } }, policy),
    ).toMatchObject({ allowed: true, input: { filter: { predicates: [datastores("d2")] } } });
  });

  it.each([
    [["1"], { filter: { predicates: [datastores(9)] } }, byFilter, "datastore-scope-disjoint"],
    [["1"], { filter: { predicates: [{ type: "datastore-in" }] } }, byFilter, "datastore-scope-disjoint"],
    [["1"], [], byFilter, "data-scope-input-not-object"],
    [["1"], {}, undefined, "missing-data-scope-policy"],
    [[], {}, { kind: "custom" } as const, "datastore-scope-empty"],
  ])("refuses the scope %j for %j", (scopeIds, input, policy, reason) => {
    // A datastore predicate without ids asks for none, and so is refused rather than widened to
    // the whole scope.
    expect(enforce(scopeIds, input, policy)).toMatchObject({ allowed: false, reason });
  });

  it("leaves the rest as it is", () => {
    const input = { filter: { predicates: [datastores(9)] } };
    expect(enforce(undefined, input, byFilter)).toEqual({ allowed: true, input });
    expect(enforce(["1"], input, { kind: "custom" })).toEqual({ allowed: true, input });
    expect(enforce([], input, { kind: "custom", readsNoDatastore: true })).toEqual({ allowed: true, input });
    // A missing policy stops only what reads.
    expect(enforce(["1"], input, undefined, "write")).toEqual({ allowed: true, input });
  });
});

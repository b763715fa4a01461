import { isRecord } from "../../../../../shared/values.ts";
import type { DatastoreScope } from "../../../database/context/datastore-scope.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { ActionDataScopePolicy } from "../action-definition.ts";
import type { PreparedActionDefinition } from "../prepare-action-definition.ts";

export type DataScopeDenial =
  | "datastore-scope-empty"
  | "missing-data-scope-policy"
  | "data-scope-input-not-object"
  | "datastore-scope-disjoint";

export type DataScopeVerdict = {
  /** The datastores that the input names, whether or not they are there for the caller. */
  readonly requestedDatastoreIds?: readonly number[];
} & (
  | { readonly allowed: true; readonly input: unknown }
  | { readonly allowed: false; readonly reason: DataScopeDenial }
);

type ScopedDefinition = Pick<PreparedActionDefinition, "dataScope" | "vaultScoped" | "sideEffectClass">;
type PredicatePolicy = Omit<Extract<ActionDataScopePolicy, { kind: "datastore-predicate" }>, "kind">;

/** Keeps an actor to its datastores: what it asks for is narrowed to them, or refused. */
export function enforceActionDataScope(
  definition: ScopedDefinition,
  input: unknown,
  context: Pick<ExecutionContext, "capabilities">,
): DataScopeVerdict {
  const { datastoreScope } = context.capabilities.data;
  const { dataScope } = definition;
  const readsNoDatastore = dataScope?.kind === "custom" && dataScope.readsNoDatastore;
  if (!datastoreScope || readsNoDatastore) return { allowed: true, input };
  if (normalizeIds(datastoreScope.datastoreIds).length === 0) return deny("datastore-scope-empty");
  if (refusesLimitedActors(definition)) return deny("missing-data-scope-policy");
  if (!dataScope || dataScope.kind === "custom") return { allowed: true, input };
  return narrowToDatastores(input, dataScope, datastoreScope);
}

/** Whether whoever may read some datastores only can't use it at all: it would read around them without ever hearing of it. */
export function refusesLimitedActors({ dataScope, vaultScoped, sideEffectClass }: ScopedDefinition): boolean {
  return !dataScope && Boolean(vaultScoped) && sideEffectClass === "read";
}

/**
 * What the input asks for, of the scope's datastores only. What the searches of a project have found can lie in any
 * datastore: there, the action itself leaves out the rest, as its `ReadingScope` says.
 */
export function narrowToDatastores(
  input: unknown,
  { field, stripProjectPredicate }: PredicatePolicy,
  { datastoreIds: scopeIds, searchRuleIds = [] }: Pick<DatastoreScope, "datastoreIds" | "searchRuleIds">,
): DataScopeVerdict {
  if (!isRecord(input)) return deny("data-scope-input-not-object");
  const container = isRecord(input[field]) ? input[field] : {};
  const predicates: readonly unknown[] = Array.isArray(container.predicates) ? container.predicates : [];
  const isOfType = (predicate: unknown, type: string) => isRecord(predicate) && predicate.type === type;

  const requested = predicates.findLast((predicate) => isOfType(predicate, "datastore-in"));
  const isOfProject = (predicate: unknown) => stripProjectPredicate && isOfType(predicate, "project-eq");
  const others = predicates.filter(
    (predicate) => !isOfType(predicate, "datastore-in") && !isOfProject(predicate),
  );
  const narrowTo = (...wanted: readonly unknown[]): DataScopeVerdict => ({
    allowed: true,
    input: { ...input, [field]: { ...container, predicates: [...wanted, ...others] } },
  });
  if (searchRuleIds.length > 0) return requested ? narrowTo(requested) : narrowTo();

  const allowedIds = normalizeIds(scopeIds);
  const requestedIds = isRecord(requested) ? normalizeIds(requested.datastoreIds) : allowedIds;
  const datastoreIds = allowedIds.filter((id) => requestedIds.includes(id)).map(toPredicateId);
  const isDisjoint = datastoreIds.length === 0;
  return {
    ...(isDisjoint ? deny("datastore-scope-disjoint") : narrowTo({ type: "datastore-in", datastoreIds })),
    requestedDatastoreIds: requested ? requestedIds.map(Number) : [],
  };
}

function normalizeIds(ids: unknown): string[] {
  return Array.isArray(ids) ? [...new Set(ids.map(String))].filter(Boolean) : [];
}

// A scope writes row keys as decimal strings, the predicates of searches as numbers.
function toPredicateId(id: string): string | number {
  return /^\d+$/.test(id) ? Number(id) : id;
}

function deny(reason: DataScopeDenial): DataScopeVerdict {
  return { allowed: false, reason };
}

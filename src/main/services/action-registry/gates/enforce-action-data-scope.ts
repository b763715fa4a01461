import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { isRecord } from "../../../libs/parse-record.ts";
import type { ActionDataScopePolicy } from "../action-definition.ts";
import type { PreparedActionDefinition } from "../prepare-action-definition.ts";

export type DataScopeDenial =
  | "datastore-scope-empty"
  | "missing-data-scope-policy"
  | "data-scope-input-not-object"
  | "datastore-scope-disjoint";

export type DataScopeVerdict =
  | { readonly allowed: true; readonly input: unknown }
  | { readonly allowed: false; readonly reason: DataScopeDenial };

type PredicatePolicy = Omit<Extract<ActionDataScopePolicy, { kind: "datastore-predicate" }>, "kind">;

/** Keeps an actor to its datastores: what it asks for is narrowed to them, or refused. */
export function enforceActionDataScope(
  definition: Pick<PreparedActionDefinition, "dataScope" | "vaultScoped" | "sideEffectClass">,
  input: unknown,
  context: Pick<ExecutionContext, "capabilities">,
): DataScopeVerdict {
  const { datastoreScope } = context.capabilities.data;
  if (!datastoreScope) return { allowed: true, input };
  const allowedIds = normalizeIds(datastoreScope.datastoreIds);
  if (allowedIds.length === 0) return deny("datastore-scope-empty");
  const { dataScope, vaultScoped, sideEffectClass } = definition;
  if (!dataScope) {
    // It would read around the scope without ever hearing of it.
    const isUnboundRead = vaultScoped && sideEffectClass === "read";
    return isUnboundRead ? deny("missing-data-scope-policy") : { allowed: true, input };
  }
  if (dataScope.kind === "custom") return { allowed: true, input };
  return narrowToDatastores(input, dataScope, allowedIds);
}

/** What the input asks for, of these datastores only. */
export function narrowToDatastores(
  input: unknown,
  { field, stripProjectPredicate }: PredicatePolicy,
  allowedIds: readonly string[],
): DataScopeVerdict {
  if (!isRecord(input)) return deny("data-scope-input-not-object");
  const container = isRecord(input[field]) ? input[field] : {};
  const predicates: readonly unknown[] = Array.isArray(container.predicates) ? container.predicates : [];
  const isOfType = (predicate: unknown, type: string) => isRecord(predicate) && predicate.type === type;

  const requested = predicates.findLast((predicate) => isOfType(predicate, "datastore-in"));
  const requestedIds = isRecord(requested) ? normalizeIds(requested.datastoreIds) : allowedIds;
  const datastoreIds = allowedIds.filter((id) => requestedIds.includes(id)).map(toPredicateId);
  if (datastoreIds.length === 0) return deny("datastore-scope-disjoint");

  const kept = predicates.filter(
    (predicate) =>
      !isOfType(predicate, "datastore-in") && !(stripProjectPredicate && isOfType(predicate, "project-eq")),
  );
  const narrowed = { ...container, predicates: [{ type: "datastore-in", datastoreIds }, ...kept] };
  return { allowed: true, input: { ...input, [field]: narrowed } };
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

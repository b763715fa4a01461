/*
 * Tells whether the conditions meant for a query cover each restricted part of a run's scope. It
 * only looks for column names in the clause texts, without reading the statement or the values,
 * and returns a refusal with its reason instead of throwing.
 */
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import type { WhereClausePart } from "./where-clause-part.ts";

export type ScopeCompliance = { readonly passed: true } | { readonly passed: false; readonly reason: string };

type GuardedScope = Pick<ScopeParams, "datastoreIds" | "datasourceIds" | "timeRange">;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.workflow.scope-guard");

/** What in a condition shows that it keeps to a part of the scope. */
const MARKERS: Readonly<Record<keyof GuardedScope, readonly string[]>> = {
  datastoreIds: ["datastore_id", "ds.id", "block.datastore"],
  datasourceIds: ["datasource_id", "datasource"],
  timeRange: ["ctime", "mtime"],
};

/** Refuses a query whose conditions leave out a part of the run's scope. */
export function checkScopeCompliance(
  parts: readonly WhereClausePart[],
  scope: GuardedScope | undefined,
): ScopeCompliance {
  // One marker in one clause is enough for a dimension, and case counts. With datastoreIds [1],
  // datasourceIds [] and a timeRange, but no parts, this gives "datastoreIds" and "timeRange".
  const missing = Object.entries(MARKERS)
    .filter(([dimension]) => isRestricted(scope?.[dimension as keyof GuardedScope]))
    .filter(([, markers]) => !parts.some(({ clause }) => markers.some((marker) => clause.includes(marker))))
    .map(([dimension]) => dimension);
  if (missing.length === 0) return { passed: true };
  const reason = `SQL missing mandatory scope restrictions: ${missing.join(", ")}`;
  logger.warn("Scope guard blocked SQL execution", { missing, reason });
  return { passed: false, reason };
}

/**
 * An empty list restricts nothing, just like an absent one; a time range counts as soon as it is
 * an object.
 */
function isRestricted(dimension: GuardedScope[keyof GuardedScope]): boolean {
  return Array.isArray(dimension) ? dimension.length > 0 : dimension !== undefined;
}

/*
 * Defines which filters a caller may send and translates them for the block queries and for the
 * answer. Input passes `FilterSchema` first; each predicate then becomes one grid filter through
 * `filterPredicateToUiFilter`. The same predicates feed `describeScope`, which echoes them in the
 * answer, while `describeExclusions` accounts for requested datastores that were left out.
 */
import { z } from "zod";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryScope, QueryTimeRange } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { WITHIN_FIELD } from "../../data-grid/queries/select-tree.ts";
import { OWN_TIME, readTimeBound } from "../../data-grid/queries/time-condition.ts";
import { PROJECT_LEFT_OUT } from "./undated-limitation.ts";

const MAX_PREDICATES = 20;
const MAX_DATASTORES = 1000;

/**
 * Either `Z` or an offset such as `+02:00` is required, so a time names one moment whatever the
 * local zone.
 */
export const IsoTimeSchema = z.iso.datetime({ offset: true });
/**
 * An empty list is refused; to mean all datastores, a caller leaves the predicate out.
 */
export const DatastoreIdsSchema = z.array(z.int().positive()).min(1).max(MAX_DATASTORES);

export const FilterPredicateSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("datastore-in"), datastoreIds: DatastoreIdsSchema }),
  z.object({
    type: z.literal("root-eq"),
    rootId: z.int().describe("The id of a block: it and all below it"),
  }),
  z.object({
    type: z.literal("structure-type-eq"),
    structureType: z.enum(["sequence", "set", "tree", "tuple", "graph"]),
  }),
  z.object({ type: z.literal("is-entry-eq"), value: z.boolean().describe("Whether it is an entry") }),
  z.object({ type: z.literal("edited-after"), ts: IsoTimeSchema.describe("Edited then or later") }),
  z.object({ type: z.literal("edited-before"), ts: IsoTimeSchema.describe("Edited then or earlier") }),
  z.object({
    type: z.literal("dated-after"),
    ts: IsoTimeSchema.describe("Written then or later, or an appointment that begins then or later"),
  }),
  z.object({
    type: z.literal("dated-before"),
    ts: IsoTimeSchema.describe("Written then or earlier, or an appointment that begins then or earlier"),
  }),
]);
export type FilterPredicate = z.output<typeof FilterPredicateSchema>;

/**
 * The two defaults cover two cases: the inner one a filter given as `{}`, the outer one no filter
 * at all. Both end as an empty list, so code behind the schema can map over `predicates` without a
 * check.
 */
export const FilterSchema = z
  .object({ predicates: z.array(FilterPredicateSchema).max(MAX_PREDICATES).default([]) })
  .default({ predicates: [] })
  .describe("All of the predicates have to hold. Without any, every block passes");
export type Filter = z.output<typeof FilterSchema>;

export function filterPredicateToUiFilter(predicate: FilterPredicate): UiFilter {
  switch (predicate.type) {
    case "datastore-in":
      return { field: "datastoreId", operator: "in", value: predicate.datastoreIds };
    case "root-eq":
      return { field: WITHIN_FIELD, operator: "eq", value: predicate.rootId };
    case "structure-type-eq":
      return { field: "structureType", operator: "eq", value: predicate.structureType };
    case "is-entry-eq":
      // The flag is stored as a number, so `true` becomes 1 and `false` becomes 0.
      return { field: "isEntry", operator: "eq", value: Number(predicate.value) };
    case "edited-after":
      // Both ends include the given moment: `gte` here and `lte` for the `before` kinds.
      return readTimeBound("editedTime", "gte", predicate.ts);
    case "edited-before":
      return readTimeBound("editedTime", "lte", predicate.ts);
    case "dated-after":
      return readTimeBound(OWN_TIME, "gte", predicate.ts);
    case "dated-before":
      return readTimeBound(OWN_TIME, "lte", predicate.ts);
    default:
      // The types rule this out as long as each kind has a case. Throwing keeps an unhandled kind
      // from silently widening the result.
      throw new Error(`Unknown filter-predicate variant: ${JSON.stringify(predicate)}`);
  }
}

/**
 * Looser than `FilterPredicate`, so scopes can also be described for predicates of other kinds.
 * Fields are therefore tested with `in` before they are read.
 */
type AnyPredicate =
  | Extract<FilterPredicate, { type: "datastore-in" | "edited-after" | "edited-before" }>
  | { readonly type: string };

/** None where all datastores are meant. */
export function findRequestedDatastores(predicates: readonly AnyPredicate[]): readonly number[] | undefined {
  for (const predicate of predicates) if ("datastoreIds" in predicate) return predicate.datastoreIds;
  return undefined;
}

/** What an answer says of the question. */
export function describeScope(
  predicates: readonly AnyPredicate[],
  details: Readonly<Record<string, unknown>> = {},
): QueryScope {
  // Stems from the `edited-` predicates; the `dated-` ones show in `applied_filters` alone.
  const timeRange = findTimeRange(predicates);
  // `predicates` comes after `details`, so a detail of that name can't replace it. The datastores
  // are those requested, and an empty list where none were; `filterBlocks` puts the ones really
  // searched in their place.
  return {
    applied_filters: { ...details, predicates: [...predicates] },
    datastores_searched: [...(findRequestedDatastores(predicates) ?? [])],
    excluded: [],
    ...(timeRange && { time_range: timeRange }),
  };
}

function findTimeRange(predicates: readonly AnyPredicate[]): QueryTimeRange | undefined {
  const timeOf = (type: string) => {
    const predicate = predicates.find((each) => each.type === type);
    return predicate && "ts" in predicate ? predicate.ts : "";
  };
  // An open side stays an empty string: with `edited-after` alone, `start` holds its time and
  // `end` is empty. With neither, there is no range.
  const range = { start: timeOf("edited-after"), end: timeOf("edited-before") };
  return range.start || range.end ? range : undefined;
}

/** Tells the caller why a datastore that it asked for has given nothing. */
export function describeExclusions(
  requested: readonly number[] | undefined,
  projectInternal: readonly number[],
): string[] {
  // With 3 and 7 requested and 7 and 9 internal, there is one note, for 7. Nothing is said of 9,
  // which wasn't asked for.
  return (requested ?? [])
    .filter((id) => projectInternal.includes(id))
    .map((id) => `${PROJECT_LEFT_OUT}${id}`);
}

/*
 * Describes what a lexical vault search takes and gives, as zod schemas from which the types are
 * derived. The input holds the query, the scope predicates, the paging mode and its limits, with
 * defaults filled in on parsing. The output wraps hits and a summary in the shared envelope, and
 * the summary takes its reasons for stopping early from the list that the page walk uses. Types
 * are taken with z.output, so they show values as they are after parsing.
 */
import { z } from "zod";
import { ClusterIndexEntrySchema } from "../../../../../shared/search/cluster-index-entry.ts";
import { envelopeSchema, ResearchHitSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { DatastoreIdsSchema, IsoTimeSchema } from "../filtering/filter-predicate.ts";
import { PARTIAL_REASONS } from "./paginate-vault-search.ts";

const MAX_PREDICATES = 20;
/** A page of a book. Nobody remembers more. */
const MAX_QUERY_LENGTH = 10_000;

/**
 * Given when the refinement on predicates fails. It tells the caller how to put the same wish into
 * one predicate.
 */
const DUPLICATE_TYPES =
  "Duplicate predicate types are not supported on vault.search.lexical. Combine the values into a single predicate (for example, one `datastore-in` with all ids) or use vault.query.filter for AND-composing constraints. OR-composition across predicates is a deferred follow-up.";
const PREDICATES =
  "Array of scope predicates (max 20). Each predicate narrows the FTS search (AND composition). Pass [] to search the entire vault. Each predicate `type` may appear at most once — combine multi-value constraints into the single predicate instead (e.g. one `datastore-in` with multiple ids, not multiple `datastore-in` predicates).";

/**
 * The type decides which other field is needed: ids, a project id or a time. There are six types
 * and each may come once, so a list that passes holds six predicates at most, well below
 * MAX_PREDICATES.
 */
const LexicalScopePredicateSchema = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("datastore-in"),
    datastoreIds: DatastoreIdsSchema.describe(
      "Datastore ids to include (IN list). Must be non-empty with positive integer ids.",
    ),
  }),
  z.object({
    type: z.literal("project-eq"),
    projectId: z.int().positive().describe("Project id to restrict by. Must be a positive integer."),
  }),
  z.object({
    type: z.literal("edited-after"),
    ts: IsoTimeSchema.describe("ISO-8601 timestamp. Blocks with editedTime >= ts are included."),
  }),
  z.object({
    type: z.literal("edited-before"),
    ts: IsoTimeSchema.describe("ISO-8601 timestamp. Blocks with editedTime <= ts are included."),
  }),
  z.object({
    type: z.literal("dated-after"),
    ts: IsoTimeSchema.describe(
      "ISO-8601 timestamp. Includes what was written then or later, and appointments that begin then or later.",
    ),
  }),
  z.object({
    type: z.literal("dated-before"),
    ts: IsoTimeSchema.describe(
      "ISO-8601 timestamp. Includes what was written then or earlier, and appointments that begin then or earlier.",
    ),
  }),
]);
export type LexicalScopePredicate = z.output<typeof LexicalScopePredicateSchema>;

/**
 * A call with just vaultId and query is complete: it becomes limit 20, no predicates, mode page
 * and grouping by the nearest titled ancestor. The highest values for maxPages and maxResults are
 * only described here, not checked. The exhaustive walk brings them into range, so maxPages 500 is
 * accepted and read as 50. A limit of 0 passes too, and that walk takes it as its default of 20.
 */
export const LexicalSearchInputSchema = z.object({
  vaultId: z.string().min(1),
  query: z
    .string()
    .max(MAX_QUERY_LENGTH)
    .describe(
      'Words that all have to be there, "phrases", beginnings* and AND, OR, NOT between them. Neither brackets nor AND NOT work: write bill NOT draft. To look for one of these three itself, quote it: do "not" disturb',
    ),
  limit: z.int().min(0).max(100).default(20).describe("Hits per page"),
  cursor: z.string().optional().describe("summary.nextCursor of an earlier answer, to go on from there"),
  scope: z
    .object({
      predicates: z
        .array(LexicalScopePredicateSchema)
        .max(MAX_PREDICATES)
        .refine((predicates) => new Set(predicates.map(({ type }) => type)).size === predicates.length, {
          message: DUPLICATE_TYPES,
        })
        .default([])
        .describe(PREDICATES),
    })
    .default({ predicates: [] }),
  paginationMode: z
    .enum(["page", "exhaustive"])
    .default("page")
    .describe("One page, or one after the other up to the limits"),
  maxPages: z.int().default(10).describe("Exhaustive mode: at most 50"),
  maxResults: z.int().default(200).describe("Exhaustive mode: at most 1,000"),
  groupBy: z
    .enum(["nearest-titled-ancestor", "root", "none"])
    .default("nearest-titled-ancestor")
    .describe("How to tell which hits belong together"),
  componentEntitiesLimit: z.int().min(0).max(100).default(5),
});
/**
 * Fields with defaults are present here, though a caller may leave them out.
 */
export type LexicalSearchInput = z.output<typeof LexicalSearchInputSchema>;

/**
 * Adds to the shared research hit what only this search tells. All four fields are required, so a
 * hit without metadata still needs an empty meta object.
 */
const LexicalSearchHitSchema = ResearchHitSchema.extend({
  snippet: z.string(),
  score: z.number(),
  rootAncestorId: z
    .int()
    .describe(
      "Root ancestor block id. Equals the hit id when the hit is itself a root block. Use this to client-side-group hits by source document.",
    ),
  meta: z
    .record(z.string(), z.unknown())
    .describe(
      "Projected block metadata. Strips `original` raw-import snapshot and caps `component_entities` per the componentEntitiesLimit input (default 5). When truncated, includes `component_entities_total` as the total count.",
    ),
});
export type LexicalSearchHit = z.output<typeof LexicalSearchHitSchema>;

/**
 * Whole numbers from 0 on. This holds for the duration too, so fractions of a millisecond don't
 * pass.
 */
const count = z.int().nonnegative();

/**
 * Only the duration is required, so an answer without paging or clusters is still valid. The names
 * from paginationMode to hasMore and partialReason match those of WalkedSearch.
 */
const LexicalSearchSummarySchema = z.object({
  searchDurationMs: count,
  nextCursor: z.string().optional(),
  paginationMode: z.enum(["page", "exhaustive"]).optional(),
  pageCount: count.optional(),
  returnedCount: count.optional(),
  hasMore: z.boolean().optional(),
  partialReason: z.enum(PARTIAL_REASONS).optional(),
  clusters: z.array(ClusterIndexEntrySchema).optional(),
  permissiveClusters: z.array(ClusterIndexEntrySchema).optional(),
  ambiguousMiddle: z.boolean().optional(),
});
export type LexicalSearchSummary = z.output<typeof LexicalSearchSummarySchema>;

export const LexicalSearchOutputSchema = envelopeSchema(LexicalSearchHitSchema, LexicalSearchSummarySchema);
export type LexicalSearchOutput = z.output<typeof LexicalSearchOutputSchema>;

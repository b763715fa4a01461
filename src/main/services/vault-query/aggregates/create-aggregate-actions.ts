/*
 * Defines two read-only actions that count the blocks of a vault, one by time and one by a column.
 * Both first pass the filter through `keepKnownTargets`, then run a named query through
 * `askVault`, and finally let `readBuckets` merge the result with what limits it. The counts
 * travel in the summary, so the list of hits stays empty. Where an answer is incomplete or empty,
 * the limitations say why.
 */
import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { envelopeSchema, ResearchHitSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { OWN_TIME } from "../../data-grid/queries/time-condition.ts";
import { answerNothing } from "../answer-nothing.ts";
import { askVault, type VaultReply } from "../ask-vault.ts";
import { CountedBlocksSchema, WHAT_ENTRIES_ARE } from "../filtering/counted-blocks.ts";
import { describeScope, FilterSchema } from "../filtering/filter-predicate.ts";
import { keepKnownTargets } from "../filtering/keep-known-targets.ts";
import { limitUndated } from "../filtering/undated-limitation.ts";
import { projectAggregateDimension, projectAggregateTemporal } from "../tool-results/project-counts.ts";
import type { AggregateAnswer } from "./aggregate-queries.ts";
import { BUCKET_FORMATS, type BucketSize } from "./bucket-formats.ts";

/** What callers ask for that isn't counted, and what they are told. */
const UNSUPPORTED_DIMENSIONS: Readonly<Record<string, string>> = {
  datasource: "dimension-not-supported:datasource",
  "entity-type": "dimension-not-supported:entity-type",
  tag: "dimension-not-supported:tag",
};

/**
 * The temporal summary has only buckets. The other one also repeats the dimension, since its keys
 * alone do not tell what was counted by.
 */
const TemporalSummarySchema = z.object({ buckets: CountedBlocksSchema });
const DimensionSummarySchema = z.object({ dimension: z.string(), buckets: CountedBlocksSchema });

const METHOD = "filter-match";
/**
 * The data scope refers to the input property `filter`, so both input schemas must keep that name.
 * Each action spreads this first and can override it.
 */
const COMMON = {
  ...MCP_READ_PRESET,
  domain: "vault",
  vaultScoped: true,
  dataScope: { kind: "datastore-predicate", field: "filter" },
} as const;

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.vault.aggregate");

/**
 * The bucket sizes offered are the keys of `BUCKET_FORMATS`, so a format added there becomes a
 * choice here. Without further input the count is by month and by the block's own time.
 */
export function createAggregateTemporalAction(parts: VaultActionParts): ActionDefinition {
  return defineAction({
    ...COMMON,
    id: "vault.aggregate.temporal",
    name: "Aggregate Temporal",
    description: `Count the blocks of a vault that pass a filter, and their entries, by the hour, day, week, month or year (UTC) in which they were written or take place, or in which they were created or last edited. It shows when something happened, and how much. ${WHAT_ENTRIES_ARE}`,
    forPeople: { name: "Count entries by time" },
    tags: ["block", "aggregate", "temporal", "read"],
    isQuery: true,
    inputSchema: z.object({
      vaultId: z.string().min(1),
      filter: FilterSchema,
      bucket: z.enum(Object.keys(BUCKET_FORMATS) as BucketSize[]).default("month"),
      field: z
        .enum([OWN_TIME, "ctime", "mtime"])
        .default(OWN_TIME)
        .describe("By when something was written or an appointment begins, by creation, or by the last edit"),
    }),
    outputSchema: envelopeSchema(ResearchHitSchema, TemporalSummarySchema),
    forModels: { project: projectAggregateTemporal, readAs: "text" },
    execute: async ({ vaultId, filter, bucket, field }, invocation) => {
      // Both steps below get the same question, so they concern the same vault and invocation and
      // report under the same action.
      const question = {
        actionId: "vault.aggregate.temporal",
        vaultId,
        invocation,
        parts,
        logger,
        failureMessage: "aggregate-temporal query failed",
      };
      // Has to come first: the scope and the query both use the predicates returned here instead
      // of the given ones, so the scope describes what was really counted. The limitations are
      // held back until the reply is there.
      const { predicates, limitations: missing } = await keepKnownTargets(question, filter.predicates);
      const scope = describeScope(predicates, { bucket, field });
      // The name must be a key of `AGGREGATE_QUERIES`. The reader goes along because the query
      // counts only blocks that are visible to it.
      const reply = await askVault(question, (vault, reader) =>
        vault.read("temporalBuckets", { predicates, bucket, field, reader }),
      );
      const { buckets, limitations } = readBuckets(reply, missing);
      return { hits: [], derivation_method: METHOD, scope, limitations, summary: { buckets } };
    },
  });
}

export function createAggregateDimensionAction(parts: VaultActionParts): ActionDefinition {
  return defineAction({
    ...COMMON,
    id: "vault.aggregate.dimension",
    name: "Aggregate Dimension",
    description: `Count the blocks of a vault that pass a filter, and their entries, by the datastore that they are in, or by their structure type, the largest number first. ${WHAT_ENTRIES_ARE}`,
    forPeople: { name: "Count entries by source or kind" },
    tags: ["block", "aggregate", "dimension", "read"],
    isQuery: true,
    inputSchema: z.object({
      vaultId: z.string().min(1),
      filter: FilterSchema,
      dimension: z
        .enum(["datastore", "structure-type", "datasource", "entity-type", "tag"])
        .describe("Only the first two can be counted so far"),
    }),
    outputSchema: envelopeSchema(ResearchHitSchema, DimensionSummarySchema),
    forModels: { project: projectAggregateDimension, readAs: "text" },
    execute: async ({ vaultId, filter, dimension }, invocation) => {
      // Undefined for the two dimensions that can be counted, which therefore skip the next block.
      const unsupported = UNSUPPORTED_DIMENSIONS[dimension];
      // The early answer is only for callers who may access the vault; others go on to the
      // ordinary path, so they do not get it. With access, asking for "tag" gives
      // "dimension-not-supported:tag" and no buckets, and no query is run.
      if (unsupported && checkActionVaultAccess(vaultId, invocation).allowed) {
        // The filter is described as it was given, because its targets have not been looked up at
        // this point.
        const asked = describeScope(filter.predicates, { dimension });
        return answerNothing(METHOD, asked, unsupported, { dimension, buckets: [] });
      }
      // Callers write a hyphen where the column has an underscore. The query accepts only these
      // two column names and puts the value into SQL as an identifier, so the caller's own text
      // must not be passed on.
      const column = dimension === "structure-type" ? "structure_type" : "datastore";
      const question = {
        actionId: "vault.aggregate.dimension",
        vaultId,
        invocation,
        parts,
        logger,
        failureMessage: "aggregate-dimension query failed",
        failureDetails: { dimension },
      };
      const { predicates, limitations: missing } = await keepKnownTargets(question, filter.predicates);
      const scope = describeScope(predicates, { dimension });
      const reply = await askVault(question, (vault, reader) =>
        vault.read("dimensionBuckets", { predicates, column, reader }),
      );
      const { buckets, limitations } = readBuckets(reply, missing);
      // The summary carries the caller's word, such as "structure-type", and not the column name.
      return { hits: [], derivation_method: METHOD, scope, limitations, summary: { dimension, buckets } };
    },
  });
}

/**
 * A reply is either a limitation or an answer. With a limitation nothing was counted, so it stands
 * alone and those from the filter are dropped. With an answer they are joined in a fixed order: if
 * the filter brought "x" and no block passed, the list begins with "x", "empty-scope", and what
 * `limitUndated` returns comes last.
 */
function readBuckets(reply: VaultReply<AggregateAnswer>, missing: readonly string[]) {
  if ("limitation" in reply) return { buckets: [], limitations: [reply.limitation] };
  const { buckets, isUndatedLeftOut } = reply.answer;
  const emptiness = buckets.length === 0 ? ["empty-scope"] : [];
  const limitations = [...missing, ...emptiness, ...limitUndated(isUndatedLeftOut)];
  // The answer's list is read-only, so a copy is returned that fits the mutable array of the
  // summary.
  return { buckets: [...buckets], limitations };
}

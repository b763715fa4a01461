import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { envelopeSchema, ResearchHitSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { answerNothing } from "../answer-nothing.ts";
import { askVault } from "../ask-vault.ts";
import { projectQueryCount } from "../tool-results/project-counts.ts";
import { CountedBlocksSchema, EntriesSchema, WHAT_ENTRIES_ARE } from "./counted-blocks.ts";
import {
  describeScope,
  FilterSchema,
  filterPredicateToUiFilter,
  findRequestedDatastores,
} from "./filter-predicate.ts";
import { keepKnownTargets } from "./keep-known-targets.ts";
import { limitUndated } from "./undated-limitation.ts";

/** Groupings that callers ask for, and what they are told instead of a breakdown. */
const GROUPING_LIMITATIONS: Readonly<Record<string, string>> = {
  datasource: "grouping-not-supported:datasource",
  "entity-type": "grouping-not-supported:entity-type",
  tag: "grouping-not-supported:tag",
};

const InputSchema = z.object({
  vaultId: z.string().min(1),
  filter: FilterSchema,
  groupBy: z
    .enum(["datastore", "datasource", "entity-type", "tag"])
    .optional()
    .describe("How to break the number down. Only by datastore is possible so far"),
});

const CountSummarySchema = z.object({
  total: z.int().describe("How many blocks"),
  entries: EntriesSchema,
  breakdown: CountedBlocksSchema.optional(),
});
const OutputSchema = envelopeSchema(ResearchHitSchema, CountSummarySchema);

const ACTION_ID = "vault.query.count";
const METHOD = "filter-match";

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.vault.query-count");

export function createQueryCountAction(parts: VaultActionParts): ActionDefinition {
  return defineAction({
    ...MCP_READ_PRESET,
    id: ACTION_ID,
    name: "Query Count",
    description: `Count the blocks of a vault that pass a filter, and the entries in which they are, also by datastore. ${WHAT_ENTRIES_ARE}. It gives numbers only: to see them, list them`,
    forPeople: { name: "Count entries" },
    domain: "vault",
    isQuery: true,
    inputSchema: InputSchema,
    outputSchema: OutputSchema,
    forModels: { project: projectQueryCount, readAs: "text" },
    vaultScoped: true,
    dataScope: { kind: "datastore-predicate", field: "filter" },
    tags: ["block", "count", "scope", "read"],
    execute: (input, invocation) => countBlocks(input, invocation, parts),
  });
}

async function countBlocks(
  { vaultId, filter, groupBy }: z.output<typeof InputSchema>,
  invocation: ActionInvocationContext,
  parts: VaultActionParts,
): Promise<z.output<typeof OutputSchema>> {
  const failureMessage = `Count query failed for ${ACTION_ID}`;
  const question = { actionId: ACTION_ID, vaultId, invocation, parts, logger, failureMessage };
  const { predicates, limitations: missing } = await keepKnownTargets(question, filter.predicates);
  const filters = predicates.map(filterPredicateToUiFilter);
  const scope = describeScope(predicates);
  const counted = await askVault(question, (vault, reader) => vault.read("blockCount", { filters, reader }));
  if ("limitation" in counted)
    return answerNothing(METHOD, scope, counted.limitation, { total: 0, entries: 0 });
  const { isUndatedLeftOut, ...counts } = counted.answer;
  const limitations = [...missing, ...limitUndated(isUndatedLeftOut)];
  const answer = { hits: [], derivation_method: METHOD, scope, limitations, summary: counts };
  if (groupBy !== "datastore") {
    const limitation = groupBy && GROUPING_LIMITATIONS[groupBy];
    return limitation ? { ...answer, limitations: [...limitations, limitation] } : answer;
  }
  const grouped = await askVault(
    { ...question, failureMessage: `Group query failed for ${ACTION_ID}`, failureDetails: { groupBy } },
    (vault, reader) => vault.read("dimensionBuckets", { predicates, column: "datastore", reader }),
  );
  if ("limitation" in grouped)
    return { ...answer, limitations: [...limitations, "datastore-breakdown-failed"] };
  const breakdown = [...grouped.answer.buckets];
  const searched =
    findRequestedDatastores(predicates) ?? breakdown.map(({ key }) => Number(key)).filter((id) => id > 0);
  return {
    ...answer,
    scope: { ...scope, datastores_searched: [...searched] },
    summary: { ...counts, breakdown },
  };
}

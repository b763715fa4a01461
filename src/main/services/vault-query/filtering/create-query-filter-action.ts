/*
 * Defines the action that lists a vault's blocks by a filter, a page at a time. A request is
 * bounded by the input schema, then `filterBlocks` has `keepKnownTargets` settle the predicates,
 * turns them into grid filters and asks the vault for the `filteredBlocks` query. The settled
 * predicates also decide the default order and the scope that the answer reports. Whatever was
 * left out, and where the next page begins, goes into `limitations`.
 */
import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { envelopeSchema, ResearchHitSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { OWN_TIME } from "../../data-grid/queries/time-condition.ts";
import { answerNothing } from "../answer-nothing.ts";
import { askVault } from "../ask-vault.ts";
import { writeLocalTime } from "../reading/write-local-time.ts";
import { CITABLE_HITS, NEXT_PAGE } from "../tool-results/project-vault-hits-for-agent.ts";
import { WHAT_ENTRIES_ARE } from "./counted-blocks.ts";
import {
  describeExclusions,
  describeScope,
  FilterSchema,
  filterPredicateToUiFilter,
  findRequestedDatastores,
} from "./filter-predicate.ts";
import { keepKnownTargets } from "./keep-known-targets.ts";
import { limitUndated } from "./undated-limitation.ts";

/**
 * `sort` stays optional instead of having a default here, because the default order depends on the
 * predicates and is chosen in `filterBlocks`.
 */
export const QueryFilterInputSchema = z.object({
  vaultId: z.string().min(1),
  filter: FilterSchema,
  sort: z
    .object({
      field: z
        .enum([OWN_TIME, "editedTime", "createdTime", "sequence", "_id"])
        .describe("`time` is when something was written, or when an appointment begins"),
      direction: z.enum(["asc", "desc"]),
    })
    .optional()
    .describe("By default the latest by `time` comes first, or the last change where you ask for changes"),
  limit: z.int().min(1).max(200).default(50),
  offset: z.int().min(0).default(0).describe("How many blocks to pass over; add the limit to go on"),
});
const OutputSchema = envelopeSchema(ResearchHitSchema);

const ACTION_ID = "vault.query.filter";
const METHOD = "filter-match";

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.vault.query-filter");

export function createQueryFilterAction(parts: VaultActionParts): ActionDefinition {
  return defineAction({
    ...MCP_READ_PRESET,
    id: ACTION_ID,
    name: "Query Filter",
    description: `List the blocks of a vault that pass a filter: by datastore, document, structure, date or the time of their last change, a page at a time. For what came lately, ask for what is dated before now. For what comes next, such as appointments, ask for what is dated after now, and sort by \`time\`, ascending. An appointment that repeats is dated by its first time only. ${WHAT_ENTRIES_ARE}. To look for words, search instead; to know how many there are, count them`,
    forPeople: { name: "List entries" },
    domain: "vault",
    isQuery: true,
    inputSchema: QueryFilterInputSchema,
    outputSchema: OutputSchema,
    forModels: CITABLE_HITS,
    vaultScoped: true,
    dataScope: { kind: "datastore-predicate", field: "filter" },
    tags: ["block", "filter", "scope", "read"],
    execute: (input, invocation) => filterBlocks(input, invocation, parts),
  });
}

async function filterBlocks(
  { vaultId, filter, sort, limit, offset }: z.output<typeof QueryFilterInputSchema>,
  invocation: ActionInvocationContext,
  parts: VaultActionParts,
): Promise<z.output<typeof OutputSchema>> {
  // The same `question` goes to `keepKnownTargets` and to `askVault`, so both work for the same
  // caller and vault.
  const failureMessage = `executeBlocksUiQuery failed for ${ACTION_ID}`;
  const question = { actionId: ACTION_ID, vaultId, invocation, parts, logger, failureMessage };
  // From here on the returned predicates count, not `filter.predicates`. If a model asks for
  // datastores 999 and 1 and there is no 999, the scope names 1 alone and `missing` holds
  // `datastore-not-found:999`.
  const { predicates, limitations: missing } = await keepKnownTargets(question, filter.predicates);
  const filters = predicates.map(filterPredicateToUiFilter);
  const scope = describeScope(predicates);
  const isAboutChanges = predicates.some(({ type }) => type === "edited-after" || type === "edited-before");
  // A given `sort` wins. Otherwise an `edited-after` or `edited-before` predicate puts the last
  // change first, and any other question is answered by the blocks' own time, latest first.
  const order = sort ?? { field: isAboutChanges ? "editedTime" : OWN_TIME, direction: "desc" };
  const reply = await askVault(question, (vault, reader) =>
    vault.read("filteredBlocks", { filters, sort: order, limit, offset, reader }),
  );
  // A reply with a limitation has no `answer` to read, so this has to come before the lines below.
  if ("limitation" in reply) return answerNothing(METHOD, scope, reply.limitation);
  const { projectInternal, isUndatedLeftOut, hasMore } = reply.answer;
  // `edited` is added just where the question is about changes, since the hits are then ordered by
  // a time that may differ from their own date.
  const hits = reply.answer.hits.map((hit) =>
    isAboutChanges ? { ...hit, edited: writeLocalTime(Date.parse(hit.mtime)) } : hit,
  );
  const requested = findRequestedDatastores(predicates);
  const exclusions = describeExclusions(requested, projectInternal);
  // Requested datastores count as searched even without a hit, except the project-internal ones:
  // of 1 and 4, with 4 internal, 1 remains. Where none were requested, the datastores of this
  // page's hits stand in, and the `Set` below removes their duplicates.
  const searched =
    requested?.filter((id) => !projectInternal.includes(id)) ?? hits.map(({ datastoreId }) => datastoreId);
  // The next offset is `offset + limit` and not the number of hits, because a page can hold fewer
  // hits than texts listed for it. Offset 0 with limit 2 gives `more-from-offset:2`.
  return {
    hits,
    derivation_method: METHOD,
    scope: { ...scope, datastores_searched: [...new Set(searched)], excluded: exclusions },
    limitations: [
      ...missing,
      ...exclusions,
      ...limitUndated(isUndatedLeftOut),
      ...(hasMore ? [`${NEXT_PAGE}${offset + limit}`] : []),
    ],
  };
}

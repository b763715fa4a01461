import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { PlacedHitSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { enterVault } from "../../block-navigation/enter-vault.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { refineToNothing } from "../../search/full-text/refine-found-blocks.ts";
import { keepKnownTargets } from "../filtering/keep-known-targets.ts";
import { explainLimitations } from "../filtering/undated-limitation.ts";
import type { HasTool } from "../reading/tell-part.ts";
import { withKnownTimes } from "../tool-results/known-times.ts";
import { projectEscapedResult } from "../tool-results/project-escaped-result.ts";
import type { ProjectedToolResult } from "../tool-results/projected-tool-result.ts";
import { endExcerpts } from "../tool-results/read-on-tools.ts";

const DateSchema = z.union([z.iso.date(), z.iso.datetime({ offset: true })]);

const InputSchema = z.object({
  blockIds: z.array(z.int().positive()).min(1).max(1000).describe("The blocks that a search has found"),
  filters: z
    .object({
      datastoreId: z.int().optional(),
      afterDate: DateSchema.optional().describe("Edited then or later"),
      beforeDate: DateSchema.optional().describe("Edited then or earlier"),
      datedAfter: DateSchema.optional().describe(
        "Written then or later, or an appointment that begins then or later",
      ),
      datedBefore: DateSchema.optional().describe(
        "Written then or earlier, or an appointment that begins then or earlier",
      ),
      contentContains: z.string().min(1).optional(),
    })
    .default({}),
  limit: z.int().min(1).max(100).default(20),
});

const ResultSchema = z.object({
  matchingBlocks: z.array(
    PlacedHitSchema.extend({
      id: z.int(),
      excerpt: z.string(),
      datastoreName: z.string(),
      datastoreId: z.int(),
      modifiedAt: z.string(),
      createdAt: z.string(),
      matchedFilters: z.array(z.string()),
    }),
  ),
  totalInput: z.int(),
  totalMatches: z.int(),
  appliedFilters: z.array(z.string()),
  excludedCount: z.int(),
  limitations: z.array(z.string()).describe("What kept the answer from being complete"),
});
type Result = z.output<typeof ResultSchema>;

const ACTION_ID = "vault.refineSearch";
const FAILURE = "The blocks of an earlier search can't be read";
const REDACTED = "[REDACTED]";

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.refine-search");

function projectRefinedSearch(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  const { data } = ResultSchema.safeParse(result);
  if (!data) return undefined;
  const matchingBlocks = data.matchingBlocks.map(withKnownTimes);
  const limitations = explainLimitations(data.limitations);
  const rest = endExcerpts(data.matchingBlocks, hasTool);
  return projectEscapedResult({ ...data, matchingBlocks, ...(rest && { rest }), limitations });
}

/** Narrows what a search has found, without searching anew. */
export function createRefineSearchAction(parts: VaultActionParts): ActionDefinition {
  return defineAction({
    ...MCP_READ_PRESET,
    id: ACTION_ID,
    name: "Refine Search",
    description:
      "Narrow the blocks that an earlier search has found, by datastore, by their date, by that of their last change and by a text that they contain",
    domain: "vault",
    surfaces: ["in-app", "mcp"],
    vaultScoped: true,
    dataScope: undefined,
    tags: ["block", "search", "filter", "read"],
    isQuery: true,
    inputSchema: InputSchema,
    outputSchema: ResultSchema,
    forModels: { project: projectRefinedSearch },
    // A receipt doesn't tell which words were looked for.
    sanitizeInputForReceipt: ({ filters, ...input }) => ({
      ...input,
      filters: { ...filters, ...(filters.contentContains && { contentContains: REDACTED }) },
    }),
    sanitizeOutputForReceipt: ({ appliedFilters, ...output }) => ({
      ...output,
      appliedFilters: appliedFilters.map((label) => label.replace(/^(contains=).*$/s, `$1${REDACTED}`)),
    }),
    execute: async (request, invocation) => {
      const nothing = refineToNothing(request) as Result;
      const { activeVaultId: vaultId } = invocation.ctx.environment;
      if (!vaultId || !checkActionVaultAccess(undefined, invocation).allowed) return nothing;
      const vault = await enterVault(vaultId, parts);
      if ("obstacle" in vault) {
        const { obstacle, error } = vault;
        if (obstacle === "context-unavailable") {
          logger.error("No active user context for refine-search", { error });
        } else {
          logger.error("Failed to resolve vault DB for refine-search", { vaultId, error });
        }
        return nothing;
      }
      const { datastoreId } = request.filters;
      if (datastoreId !== undefined) {
        const question = { actionId: ACTION_ID, vaultId, invocation, parts, logger, failureMessage: FAILURE };
        await keepKnownTargets(question, [{ type: "datastore-in", datastoreIds: [datastoreId] }]);
      }
      try {
        const reader = readingScopeOf(invocation, vaultId);
        return (await vault.read("refinedBlocks", { ...request, reader })) as Result;
      } catch (error) {
        logger.error(FAILURE, { vaultId, error: messageOf(error) });
        return nothing;
      }
    },
  });
}

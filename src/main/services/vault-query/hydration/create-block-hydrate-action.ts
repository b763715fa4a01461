/*
 * Turns a spec into a read action that fetches blocks by id. The spec supplies the name of a vault
 * query and the fields of its hits; access, opening the vault, error handling and the envelope are
 * the same for each spec. A call passes through the vault check, enterVault and vault.read in that
 * order, and the first of them to fail ends it with an envelope whose limitations name the reason.
 * Callers thus get the same kind of answer whether or not blocks were found.
 */
import type { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { envelopeSchema, ResearchHitSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition, WordsForPeople } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { enterVault } from "../../block-navigation/enter-vault.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import type { AnswerForModels } from "../tool-results/projected-tool-result.ts";
import { HydrationInputSchema } from "./hydration-input.ts";
import type { HydrationAnswer } from "./queries/hydration-hit.ts";
import type { HydrationQueryName } from "./queries/hydration-queries.ts";
import { listMissingIds, structuralEnvelope } from "./structural-envelope.ts";

export interface HydrateActionSpec {
  readonly id: `block.hydrate.${string}`;
  readonly name: string;
  readonly description: string;
  readonly forPeople: WordsForPeople;
  /** What its hits tell beyond those of other actions. */
  readonly hitExtension: z.ZodRawShape;
  /** What is true of every answer. */
  readonly baseLimitations?: readonly string[];
  readonly tags?: readonly string[];
  /**
   * If left out, as for content, the answer's derivation_method is "structural".
   */
  readonly derivationMethod?: string;
  /**
   * Its hits must fit hitExtension, since the output schema is built from that.
   */
  readonly query: HydrationQueryName;
  readonly forModels: AnswerForModels;
}

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.block-hydrate");

/** An action that fills in blocks of which the caller has the ids. */
export function createBlockHydrateAction(
  {
    hitExtension,
    baseLimitations = [],
    tags = ["block", "hydrate", "read"],
    derivationMethod,
    query,
    ...names
  }: HydrateActionSpec,
  parts: VaultActionParts,
): ActionDefinition {
  const { id: actionId } = names;
  return defineAction({
    ...MCP_READ_PRESET,
    ...names,
    domain: "block",
    vaultScoped: true,
    dataScope: { kind: "custom" },
    tags,
    inputSchema: HydrationInputSchema,
    outputSchema: envelopeSchema(ResearchHitSchema.extend(hitExtension)),
    execute: async ({ vaultId, ids }, invocation) => {
      const answer = { appliedFilters: { ids }, derivationMethod };
      // Passes no hits, and puts the reason before the base limitations, which failed answers
      // carry too.
      const fail = (reason: string) =>
        structuralEnvelope({ ...answer, limitations: [reason, ...baseLimitations] });
      // Stands before enterVault, so that a refused caller doesn't cause the vault to be opened.
      if (!checkActionVaultAccess(vaultId, invocation).allowed) return fail("vault-access-denied");
      const vault = await enterVault(vaultId, parts);
      if ("obstacle" in vault) {
        const { obstacle, error } = vault;
        if (obstacle === "context-unavailable") {
          logger.error(`No active user context for ${actionId}`, { error });
        } else {
          logger.error(`Failed to resolve vault DB for ${actionId}`, { vaultId, error });
        }
        return fail(obstacle);
      }
      let found: HydrationAnswer;
      // The reading scope is worked out in here too, so an error from it also ends as query-error.
      // The message goes to the log alone.
      try {
        const reader = readingScopeOf(invocation, vaultId);
        found = await vault.read(query, { blockIds: ids, reader });
      } catch (error) {
        logger.error(`queryFn failed for ${actionId}`, { vaultId, error: messageOf(error) });
        return fail("query-error");
      }
      const { hits, extraLimitations = [] } = found;
      // For ids [5, 9] of which only 5 is found, content gives
      // "content-of-child-blocks-not-included", then "ids-not-found:9", then what the query adds.
      const limitations = [...baseLimitations, ...listMissingIds(ids, hits), ...extraLimitations];
      return structuralEnvelope({ ...answer, hits, limitations });
    },
  });
}

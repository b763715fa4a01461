/*
 * Answers where blocks stand in their hierarchy, with hits made from what BlockNavigationService
 * finds. Failures are kept apart by id: one that can't be read becomes a hydration-error
 * limitation, one that isn't found an ids-not-found one, and the rest still become hits. A
 * rejection of the entire lookup is recast as a failure of every id, so that it takes the same
 * path. Only a refused vault returns early.
 */
import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { envelopeSchema, ResearchHitSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { BlockNavigationService } from "../../block-navigation/block-navigation-service.ts";
import type {
  BlockSurroundings,
  FoundSurroundings,
} from "../../block-navigation/queries/read-block-surroundings.ts";
import { NearbyBlockSchema, toNearbyBlock } from "../../block-navigation/to-nearby-block.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { toBlockUri } from "../to-research-hit.ts";
import { projectHydrateContext } from "../tool-results/project-surroundings.ts";
import { HydrationInputSchema } from "./hydration-input.ts";
import { listMissingIds, structuralEnvelope } from "./structural-envelope.ts";

/**
 * Both the output schema and ContextHit come from this, so a field added here must also be filled
 * in by toContextHit, unless it is optional.
 */
const HitSchema = ResearchHitSchema.extend({
  parent: NearbyBlockSchema.nullable(),
  children: z.array(NearbyBlockSchema),
  siblings: z.array(NearbyBlockSchema),
  truncated: z.boolean().optional().describe("Whether there are more siblings or children"),
  idPath: z.string().describe("The ids of the block and its ancestors, the topmost first"),
});
type ContextHit = z.output<typeof HitSchema>;

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.block-hydrate-context");

/** Tells where blocks stand: under which parent, among which siblings, above which children. */
export function createHydrateContextAction(parts: VaultActionParts): ActionDefinition {
  const navigation = new BlockNavigationService(parts);
  return defineAction({
    ...MCP_READ_PRESET,
    id: "block.hydrate.context",
    name: "Hydrate Block Context",
    description:
      "Tell what surrounds blocks whose ids are known: the parent of each, the first children, the siblings right before and after it, such as the messages of a chat, and the ids that lead to it",
    forPeople: { name: "See what surrounds several entries" },
    domain: "block",
    vaultScoped: true,
    dataScope: { kind: "custom" },
    tags: ["block", "hydrate", "context", "read"],
    inputSchema: HydrationInputSchema.extend({
      depth: z.int().min(0).max(10).default(1).describe("How many ancestors to name; 0 for the block alone"),
    }),
    outputSchema: envelopeSchema(HitSchema),
    forModels: { project: projectHydrateContext, readAs: "text" },
    execute: async ({ vaultId, ids, depth }, invocation) => {
      const appliedFilters = { ids, depth };
      if (!checkActionVaultAccess(vaultId, invocation).allowed) {
        return structuralEnvelope<ContextHit>({ appliedFilters, limitations: ["vault-access-denied"] });
      }
      // The scope goes along with the lookup, so blocks outside it end up among the ids not found.
      const reader = readingScopeOf(invocation, vaultId);
      // Depth counts ancestors upwards: with 1 the path starts at the parent, and with 0 neither
      // parent nor siblings are told.
      const { found, failures } = await navigation
        .getBlockSurroundings(ids, depth, vaultId, reader)
        .catch((error) => failForAll(ids, messageOf(error)));
      // Callers learn only the id of a failure; its message stays in the log.
      for (const failure of failures) {
        logger.error("hydrate-context per-id failure", { vaultId, ...failure });
      }
      const hits = found.map(toContextHit);
      const failed = new Set(failures.map(({ id }) => id));
      // Failed ids have no hit, so listMissingIds would report them as not found as well. Of [7,
      // 999, 3], where 7 fails and 999 doesn't exist, [999, 3] is left, which gives
      // ids-not-found:999 and then hydration-error:7.
      const answered = ids.filter((id) => !failed.has(id));
      const errors = [...failed].map((id) => `hydration-error:${id}`);
      return structuralEnvelope({
        appliedFilters,
        hits,
        limitations: [...listMissingIds(answered, hits), ...errors],
      });
    },
  });
}

/**
 * Has the form of an ordinary result, so the caller needs no second branch. A repeated id counts
 * once: [4, 4] gives one failure.
 */
function failForAll(ids: readonly number[], error: string): FoundSurroundings {
  return { found: [], failures: [...new Set(ids)].map((id) => ({ id, error })) };
}

/**
 * Ancestors come nearest first and are reversed for idPath: block 9 with ancestors [5, 2] gets
 * "2/5/9", and without ancestors just "9". The key truncated is left out unless it is true, and
 * parent is null rather than absent.
 */
function toContextHit(surroundings: BlockSurroundings): ContextHit {
  const { block, parent, children, siblings, truncated, ancestors } = surroundings;
  const { id, documentId, title, speaker, date, notes, appointment, folder } = block;
  return {
    documentId,
    title,
    speaker,
    date,
    notes,
    appointment,
    folder,
    id,
    sourceUid: block.sourceUid,
    uri: toBlockUri(id),
    datastoreId: block.datastoreId,
    datastoreName: block.datastoreName,
    ctime: block.createdAt,
    mtime: block.modifiedAt,
    excerpt: block.excerpt,
    parent: parent ? toNearbyBlock(parent) : null,
    children: children.map(toNearbyBlock),
    siblings: siblings.map(toNearbyBlock),
    ...(truncated && { truncated }),
    idPath: [...ancestors.map((ancestor) => ancestor.id).reverse(), id].join("/"),
  };
}

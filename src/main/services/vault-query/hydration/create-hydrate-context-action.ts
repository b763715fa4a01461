import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { envelopeSchema, ResearchHitSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { BlockNavigationService } from "../../block-navigation/block-navigation-service.ts";
import type { HierarchyDirection } from "../../block-navigation/queries/read-block-hierarchy.ts";
import { NearbyBlockSchema, toNearbyBlock } from "../../block-navigation/to-nearby-block.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { toBlockUri } from "../to-research-hit.ts";
import { type ReadingScope, readingScopeOf } from "../visible-datastores.ts";
import { HydrationInputSchema } from "./hydration-input.ts";
import { listMissingIds, structuralEnvelope } from "./structural-envelope.ts";

interface ContextRequest {
  readonly vaultId: string;
  readonly depth: number;
  readonly reader: ReadingScope;
}

const HitSchema = ResearchHitSchema.extend({
  parent: NearbyBlockSchema.nullable(),
  children: z.array(NearbyBlockSchema),
  siblings: z.array(NearbyBlockSchema),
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
      "Tell what surrounds blocks whose ids are known: the parent, the first children and siblings of each, and the ids that lead to it",
    domain: "block",
    vaultScoped: true,
    dataScope: { kind: "custom" },
    tags: ["block", "hydrate", "context", "read"],
    inputSchema: HydrationInputSchema.extend({
      depth: z.int().min(0).max(10).default(1).describe("How many ancestors to name; 0 for the block alone"),
    }),
    outputSchema: envelopeSchema(HitSchema),
    execute: async ({ vaultId, ids, depth }, invocation) => {
      const appliedFilters = { ids, depth };
      if (!checkActionVaultAccess(vaultId, invocation).allowed) {
        return structuralEnvelope<ContextHit>({ appliedFilters, limitations: ["vault-access-denied"] });
      }
      const request = { vaultId, depth, reader: readingScopeOf(invocation, vaultId) };
      const wanted = [...new Set(ids)];
      const builds = await Promise.all(
        wanted.map(async (id) => {
          try {
            return { id, hit: await buildBlockContextHit(id, request, navigation) };
          } catch (error) {
            logger.error("hydrate-context per-id failure", { vaultId, id, error: messageOf(error) });
            return { id, hasFailed: true };
          }
        }),
      );
      const hits = builds.flatMap(({ hit }) => hit ?? []);
      const failed = builds.filter(({ hasFailed }) => hasFailed).map(({ id }) => id);
      const answered = wanted.filter((id) => !failed.includes(id));
      const errors = failed.map((id) => `hydration-error:${id}`);
      return structuralEnvelope({
        appliedFilters,
        hits,
        limitations: [...listMissingIds(answered, hits), ...errors],
      });
    },
  });
}

/** Gives nothing for a block that isn't there for the reader. */
async function buildBlockContextHit(
  id: number,
  { vaultId, depth, reader }: ContextRequest,
  navigation: BlockNavigationService,
): Promise<ContextHit | undefined> {
  const related = async (direction: HierarchyDirection, maxDepth = 1) => {
    if (depth === 0) return [];
    const hierarchy = await navigation.getBlockHierarchy(id, direction, maxDepth, vaultId, reader);
    return hierarchy.relatedBlocks.map(toNearbyBlock);
  };
  const [{ blocks }, [parent = null], children, siblings, ancestors] = await Promise.all([
    navigation.getBlockDetails([id], vaultId, reader),
    related("parent"),
    related("children"),
    related("siblings"),
    related("ancestors", depth),
  ]);
  const [block] = blocks;
  if (!block) return undefined;
  return {
    id,
    sourceUid: block.sourceUid,
    uri: toBlockUri(id),
    datastoreId: block.datastoreId,
    datastoreName: block.datastoreName,
    ctime: block.createdAt,
    mtime: block.modifiedAt,
    excerpt: block.excerpt,
    ...{ parent, children, siblings },
    idPath: [...ancestors.map((ancestor) => ancestor.id).reverse(), id].join("/"),
  };
}

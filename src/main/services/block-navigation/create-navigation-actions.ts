/*
 * Defines the read actions with which callers look up blocks, list their surroundings and follow
 * block addresses. An action first turns its invocation into an entry, meaning the active vault
 * plus the scope of what the caller may read, and answers with an empty or unknown result when
 * there is none. The entry check must come first, because the navigation service does not check
 * access itself. Answers are then cut to the output schemas; following an address combines the
 * service's detail and hierarchy queries.
 */
import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../shared/actions/capability-presets.ts";
import { parseResourceUri } from "../../../../shared/resource-uri.ts";
import { PlacedHitSchema } from "../../../../shared/vault-query/vault-query-envelope.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { type ReadingScope, readingScopeOf } from "../reading-scope/reading-scope.ts";
import { projectBlockContext } from "../vault-query/tool-results/project-block-context.ts";
import { projectBlockDetails } from "../vault-query/tool-results/project-block-details.ts";
import { projectBlockHierarchy } from "../vault-query/tool-results/project-surroundings.ts";
import { BlockNavigationService } from "./block-navigation-service.ts";
import { namesVault } from "./names-vault.ts";
import { projectBlockMetadata } from "./project-block-metadata.ts";
import type { BlockDetail } from "./queries/read-block-details.ts";
import {
  BLOCK_RELATIONSHIPS,
  describeUnknownBlock,
  HIERARCHY_DIRECTIONS,
} from "./queries/read-block-hierarchy.ts";
import { NearbyBlockSchema, ToldBlockSchema, toNearbyBlock } from "./to-nearby-block.ts";
import type { VaultActionParts } from "./vault-action-parts.ts";

/**
 * Spread first in each definition, so that keys set after it win: navigation.blockDetails replaces
 * the undefined dataScope with its own.
 */
const COMMON = { ...MCP_READ_PRESET, domain: "navigation", vaultScoped: true, dataScope: undefined } as const;

const BlockIdSchema = z.int().positive();

const RootBlockSchema = ToldBlockSchema.extend({ hasParent: z.boolean(), parentId: z.int().nullable() });

const BlockDetailsSchema = z.object({
  blocks: z.array(
    PlacedHitSchema.extend({
      id: z.int(),
      sourceUid: z.string(),
      content: z.string(),
      rest: z.enum(["here", "below"]).optional(),
      excerpt: z.string(),
      datastoreName: z.string(),
      datastoreId: z.int(),
      sourceDomain: z.string().nullable(),
      sourceUri: z.string().nullable(),
      createdAt: z.string(),
      modifiedAt: z.string(),
      hasParent: z.boolean(),
      parentId: z.int().nullable(),
      rootId: z.int().nullable(),
      meta: z.record(z.string(), z.unknown()),
    }),
  ),
  notFound: z.array(z.int()),
});

/**
 * depth belongs to each related block, while truncated speaks of the list as a whole.
 */
const BlockHierarchySchema = z.object({
  rootBlock: RootBlockSchema,
  relatedBlocks: z.array(
    NearbyBlockSchema.extend({ relationship: z.enum(BLOCK_RELATIONSHIPS), depth: z.int() }),
  ),
  totalFound: z.int(),
  truncated: z.boolean(),
});

/**
 * A missing block is a regular answer here: block is null and notFound is true. The optional
 * truncated is left out when there are no more children.
 */
const BlockContextSchema = z.object({
  block: RootBlockSchema.nullable(),
  parent: NearbyBlockSchema.nullable(),
  children: z.array(NearbyBlockSchema),
  truncated: z.boolean().optional().describe("Whether there are more children"),
  notFound: z.boolean(),
});

/** Lets callers move around the trees of blocks in their active vault. */
export function createNavigationActions(parts: VaultActionParts): ActionDefinition[] {
  const navigation = new BlockNavigationService(parts);
  return [
    defineAction({
      ...COMMON,
      id: "navigation.blockDetails",
      name: "Block Details",
      description:
        "Read blocks of the active vault by their ids: the beginning of their text, where they come from, when they were created and edited, and their metadata",
      forPeople: { name: "See an entry’s details" },
      surfaces: ["in-app", "mcp"],
      dataScope: { kind: "custom" },
      tags: ["block", "detail", "read", "navigation"],
      inputSchema: z.object({
        blockIds: z.array(BlockIdSchema).min(1).max(10),
        componentEntitiesLimit: z
          .int()
          .min(0)
          .optional()
          .describe("How many component entities of each block's metadata to list; 0 for none"),
      }),
      outputSchema: BlockDetailsSchema,
      forModels: { project: projectBlockDetails },
      execute: async ({ blockIds, componentEntitiesLimit }, invocation) => {
        const entry = findEntry(invocation);
        // Without an entry the ids are reported as not found, the same answer as for blocks that
        // don't exist.
        if (!entry) return { blocks: [], notFound: blockIds };
        const details = await navigation.getBlockDetails(blockIds, entry.vaultId, entry.reader);
        // The raw metadata is taken out and replaced by its projection in meta, so it does not
        // reach the output as it was stored.
        const blocks = details.blocks.map(({ metadata, ...block }) => ({
          ...block,
          meta: projectBlockMetadata(metadata, { componentEntitiesLimit }),
        }));
        return { blocks, notFound: [...details.notFound] };
      },
    }),
    defineAction({
      ...COMMON,
      id: "navigation.blockHierarchy",
      name: "Block Hierarchy",
      description:
        "List what surrounds a block of the active vault: its parent, its children, its ancestors, or its siblings, such as the messages right before and after it",
      forPeople: { name: "See what surrounds an entry" },
      surfaces: ["in-app", "mcp"],
      tags: ["block", "hierarchy", "navigation", "read"],
      isQuery: true,
      inputSchema: z.object({
        blockId: BlockIdSchema,
        direction: z.enum(HIERARCHY_DIRECTIONS),
        maxDepth: z.int().min(1).max(3).default(1).describe("How many ancestors to list"),
      }),
      outputSchema: BlockHierarchySchema,
      forModels: { project: projectBlockHierarchy, readAs: "text" },
      execute: async ({ blockId, direction, maxDepth }, invocation) => {
        const { activeVaultId } = invocation.ctx.environment;
        // Checked apart from findEntry, which gives undefined both for no vault and for denied
        // access, so that the placeholder text can name the right reason.
        if (!activeVaultId) return describeUnknownBlock(blockId, "[No vault context available]");
        const entry = findEntry(invocation);
        return entry
          ? navigation.getBlockHierarchy(blockId, direction, maxDepth, entry.vaultId, entry.reader)
          : describeUnknownBlock(blockId, "[Vault access denied]");
      },
    }),
    defineAction({
      ...COMMON,
      id: "navigation.getBlockContext",
      name: "Get Block Context",
      description:
        "Find the block that a kestrune:// address names in the active vault, with its parent and its children",
      forPeople: { name: "Follow a link to an entry" },
      tags: ["block", "context", "navigation", "read"],
      inputSchema: z.object({
        uri: z.string().min(1).describe("kestrune://block/N or kestrune://vault/{vaultId}/block/N"),
        contextDepth: z.int().min(0).max(3).default(1).describe("0 for the block alone"),
      }),
      outputSchema: BlockContextSchema,
      forModels: { project: projectBlockContext },
      execute: async ({ uri, contextDepth }, invocation) => {
        const entry = findEntry(invocation);
        // Undefined without an entry as well as for an unusable address. That is why entry can be
        // asserted below: a block id exists only where an entry does.
        const blockId = entry && findBlockId(uri, entry.vaultId);
        const context =
          blockId === undefined ? undefined : await readContext(navigation, blockId, contextDepth, entry!);
        // No access, a bad address, another vault's address and an unreadable block end in this
        // same answer, so the caller can't tell them apart.
        return context ?? { block: null, parent: null, children: [], notFound: true };
      },
    }),
  ];
}

/**
 * Proof that the access check has passed, with what the navigation service needs to read for this
 * caller.
 */
interface Entry {
  readonly vaultId: string;
  readonly reader: ReadingScope;
}

/**
 * The vault comes from the invocation's environment, not from the action's input, so a caller
 * can't choose another one through its arguments.
 */
function findEntry(invocation: ActionInvocationContext): Entry | undefined {
  const { activeVaultId: vaultId } = invocation.ctx.environment;
  if (!vaultId || !checkActionVaultAccess(undefined, invocation).allowed) return undefined;
  return { vaultId, reader: readingScopeOf(invocation, vaultId) };
}

/** Other vaults have blocks with the same ids. */
function findBlockId(uri: string, vaultId: string): number | undefined {
  // An address that can't be parsed leaves these fields undefined and fails the test below instead
  // of throwing.
  const { type, id, identifier, vaultGuid } = parseResourceUri(uri) ?? {};
  const isBlock = type === "block" && identifier === "primary" && typeof id === "number";
  return isBlock && (!vaultGuid || namesVault(vaultGuid, vaultId)) ? id : undefined;
}

/**
 * Undefined when the reader can't find the block itself. The surroundings are read afterwards, so
 * a missing block costs a single query.
 */
async function readContext(
  navigation: BlockNavigationService,
  blockId: number,
  contextDepth: number,
  { vaultId, reader }: Entry,
): Promise<z.input<typeof BlockContextSchema> | undefined> {
  const { blocks } = await navigation.getBlockDetails([blockId], vaultId, reader);
  const [detail] = blocks;
  if (!detail) return undefined;
  const block = toRootBlock(detail);
  // Depth 0 asks for the block alone and saves both hierarchy queries.
  if (contextDepth === 0) return { block, parent: null, children: [], notFound: false };
  // Neither query needs the other's answer, so they run side by side. If one fails, the whole
  // context fails.
  const [above, below] = await Promise.all([
    navigation.getBlockHierarchy(blockId, "parent", 1, vaultId, reader),
    navigation.getBlockHierarchy(blockId, "children", 1, vaultId, reader),
  ]);
  // A block at the top of its tree has an empty list here, and the default turns that into null,
  // as the schema requires.
  const [parent = null] = above.relatedBlocks.map(toNearbyBlock);
  const children = below.relatedBlocks.map(toNearbyBlock);
  // truncated comes from the children's query, as the schema describes it, and the key is absent
  // instead of false.
  return { block, parent, children, ...(below.truncated && { truncated: true }), notFound: false };
}

/**
 * Picks the fields of RootBlockSchema by name, so that the content, metadata and dates of the full
 * detail stay out of the context answer.
 */
function toRootBlock({ id, excerpt, datastoreName, hasParent, parentId }: BlockDetail) {
  return { id, excerpt, datastoreName, hasParent, parentId };
}

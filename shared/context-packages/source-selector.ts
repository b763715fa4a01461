/*
 * Checks at run time what was picked as a source, in one of six shapes told apart by `type`. The
 * shapes that start from roots or a datastore may carry an expansion, while resolved results,
 * collections and adapters take none. An unknown `type` fails the parse.
 */
import { z } from "zod";

/**
 * An empty list passes, but a fraction such as 1.5 fails.
 */
const BlockIdsSchema = z.array(z.int()).describe("The `_id`s of blocks");
const SourceUidsSchema = z.array(z.string().min(1)).describe("The `source_uid`s of blocks");

/** How much is taken along with a block. */
export const SelectorExpansionSchema = z.object({
  mode: z
    .enum(["self", "children", "descendants"])
    .optional()
    .describe("Only the block itself unless it is given"),
  maxDepth: z.int().nonnegative().optional().describe("How many levels of descendants are taken"),
});
export type SelectorExpansion = z.infer<typeof SelectorExpansionSchema>;

/**
 * Both fields are optional, so an entry may have either id, both or neither.
 */
const PickedBlocksSchema = z.array(
  z.object({ blockId: z.int().optional(), sourceUid: z.string().min(1).optional() }),
);

/** What a person picked, and where. */
export const SourceSelectorSchema = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("block-roots"),
    blockIds: BlockIdsSchema,
    expansion: SelectorExpansionSchema.optional(),
  }),
  z.object({
    type: z.literal("source-uid-roots"),
    sourceUids: SourceUidsSchema,
    expansion: SelectorExpansionSchema.optional(),
  }),
  z.object({
    type: z.literal("resolved-results"),
    results: PickedBlocksSchema,
    source: z.string().describe('"datagrid" for rows of a list, "search" for what a search found'),
  }),
  z.object({
    type: z.literal("datastore"),
    datastoreId: z.string(),
    roots: PickedBlocksSchema.optional().describe("All that the datastore holds unless some are named"),
    expansion: SelectorExpansionSchema.optional(),
  }),
  z.object({
    type: z.literal("collection"),
    collectionGuid: z.string().min(1),
    includeTombstones: z.boolean().default(true).describe("Whether to tell which items have vanished"),
  }),
  z.object({ type: z.literal("adapter"), adapterId: z.string().min(1) }),
]);
/**
 * This is the type after parsing: `includeTombstones` is a plain boolean here, since a collection
 * that omits it gets true.
 */
export type SourceSelector = z.infer<typeof SourceSelectorSchema>;

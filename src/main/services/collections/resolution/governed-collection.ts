import { z } from "zod";
import { CollectionSchema } from "../../../../../shared/collections/collection-record.ts";
import type { DatastoreScope } from "../../../database/context/datastore-scope.ts";
import type { ScopeAuthority } from "../../agent/memory/scope/build-scope-authority.ts";
import type { ScopeParams } from "../../agent/memory/scope/scope-params.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";

/** For whom a collection is read. */
export interface CollectionActorScope {
  /** What is there for the actor at all. */
  readonly reader: ReadingScope;
  readonly effectiveScopeParams?: ScopeParams;
  readonly datastoreScope?: DatastoreScope;
  /** How much the actor reads. */
  readonly room?: CollectionRoom;
}

/** In characters. Beyond that, entries have only what stands in their first block, such as a title. */
export interface CollectionRoom {
  /** How many of the entries that the actor may read are passed over. */
  readonly offset?: number;
  readonly most: number;
  readonly mostOfEach: number;
}

const ItemRefSchema = z.object({ blockSourceUid: z.string(), position: z.int() });

const CollectionSourceSchema = z.object({
  blockId: z.string(),
  sourceType: z.literal("block"),
  title: z.string().optional(),
  content: z.string(),
  goesOn: z.boolean().optional().describe("Whether it has more text than stands here"),
  ctime: z.number().optional(),
  mtime: z.number().optional(),
});
export type CollectionSource = z.infer<typeof CollectionSourceSchema>;

const SourceOwnerSchema = z.object({
  vaultId: z.string(),
  datastoreId: z.string(),
  datasourceId: z.string().nullable(),
});
export type SourceOwner = z.infer<typeof SourceOwnerSchema>;

const TombstoneSchema = ItemRefSchema.extend({
  reason: z
    .enum(["liveness-gap", "membership-tombstone"])
    .describe("Whether the block was found to be gone just now, or earlier"),
  tombstonedAt: z.number().nullable(),
});
export type CollectionTombstone = z.infer<typeof TombstoneSchema>;

const OmittedItemSchema = ItemRefSchema.extend({
  status: z.literal("denied"),
  reason: z.enum(["missing-owner-metadata", "outside-effective-authority"]),
});
export type OmittedCollectionItem = z.infer<typeof OmittedItemSchema>;

const ReceiptSchema = z.object({
  liveRequested: z.int(),
  projected: z.int(),
  tombstoned: z.int(),
  omitted: z.int(),
  counts: z.object({
    selected: z.int(),
    narrowed: z.int(),
    denied: z.int(),
    disabled: z.int(),
    omitted: z.int(),
  }),
  authority: z.looseObject({}),
});
/** It tells how much was read, and under which authority, but not what. */
export interface CollectionResolveReceipt extends z.infer<typeof ReceiptSchema> {
  authority: ScopeAuthority;
}

export const GovernedCollectionSchema = z.object({
  collection: CollectionSchema,
  projectionSources: z.array(CollectionSourceSchema),
  owners: z.array(SourceOwnerSchema).describe("Where each of the sources comes from, in their order"),
  tombstones: z.array(TombstoneSchema),
  omittedItems: z.array(OmittedItemSchema),
  receipt: ReceiptSchema,
});
/** What an actor may see of a collection. */
export interface GovernedCollection extends z.infer<typeof GovernedCollectionSchema> {
  receipt: CollectionResolveReceipt;
}

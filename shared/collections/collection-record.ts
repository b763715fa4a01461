import { z } from "zod";

/** A draft is filled before it has a name. */
export const CollectionStatusSchema = z.enum(["draft", "active", "archived"]);
export type CollectionStatus = z.infer<typeof CollectionStatusSchema>;

/** The block of a tombstoned item is gone from the vault. */
export const CollectionItemStateSchema = z.enum(["live", "tombstoned"]);
export type CollectionItemState = z.infer<typeof CollectionItemStateSchema>;

/** The `workspaceLayout` of its window, and whatever else was written. */
export const CollectionMetadataSchema = z.record(z.string(), z.unknown());
export type CollectionMetadata = z.infer<typeof CollectionMetadataSchema>;

/** What a project covered. */
export const ScopeSnapshotSchema = z.record(z.string(), z.unknown());

/** Times are in epoch milliseconds. */
export const CollectionSchema = z.object({
  _id: z.int(),
  guid: z.string(),
  name: z.string(),
  /** What it is for. */
  intent: z.string().nullable(),
  status: CollectionStatusSchema,
  /** The project in which it was created, which may be gone. */
  originProjectId: z.int().nullable(),
  /** What that project covered at the time. */
  originScopeSnapshot: ScopeSnapshotSchema.nullable(),
  createdByActor: z.string(),
  ctime: z.number(),
  mtime: z.number(),
  metadata: CollectionMetadataSchema.nullable(),
});
export type Collection = z.infer<typeof CollectionSchema>;

export const ListedCollectionSchema = CollectionSchema.extend({
  /** The live items. */
  itemCount: z.int(),
  /** The datastores from which they come. */
  distinctSourceCount: z.int(),
});
export type ListedCollection = z.infer<typeof ListedCollectionSchema>;

export const CollectionItemSchema = z.object({
  _id: z.int(),
  collectionId: z.int(),
  /** It names the block also after the next import, which gives the block another id. */
  blockSourceUid: z.string(),
  /** The source of the block: others may have a block of the same id. Null where it isn't known. */
  datastoreId: z.int().nullable(),
  /** The vault's own number of the block. Null where it is gone. For a tombstoned item, it is what has come back. */
  blockId: z.int().nullable(),
  /** Orders the items, with gaps. */
  position: z.int(),
  state: CollectionItemStateSchema,
  /** When the block was found to be gone. */
  tombstonedAt: z.number().nullable(),
  addedAt: z.number(),
  addedByActor: z.string(),
});
export type CollectionItem = z.infer<typeof CollectionItemSchema>;

export const LinkedProjectSchema = z.object({
  _id: z.int(),
  guid: z.string(),
  name: z.string(),
  status: z.string(),
  linkedAt: z.number(),
});
export type LinkedProject = z.infer<typeof LinkedProjectSchema>;

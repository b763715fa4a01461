import { z } from "zod";
import {
  CollectionItemSchema,
  CollectionSchema,
  LinkedProjectSchema,
  ListedCollectionSchema,
} from "./collection-record.ts";

export const RefusalSchema = z.object({ success: z.literal(false), error: z.string() });

const outcomeOf = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.discriminatedUnion("success", [z.object({ success: z.literal(true), ...shape }), RefusalSchema]);

export const CreatedCollectionSchema = outcomeOf({ collection: CollectionSchema });
export type CreatedCollection = z.infer<typeof CreatedCollectionSchema>;

/** `itemCount` leaves out what was named twice. */
export const FilledCollectionSchema = outcomeOf({ collection: CollectionSchema, itemCount: z.int() });
export type FilledCollection = z.infer<typeof FilledCollectionSchema>;

export const CollectionListingSchema = z.object({
  collections: z.array(ListedCollectionSchema),
  /** Why they could not be read. Then the list is empty, and there may be some all the same. */
  error: z.string().optional(),
});
export type CollectionListing = z.infer<typeof CollectionListingSchema>;

/** The items are in their order. */
export const ReadCollectionSchema = outcomeOf({
  collection: CollectionSchema,
  liveItems: z.array(CollectionItemSchema),
  tombstonedItems: z.array(CollectionItemSchema),
});
export type ReadCollection = z.infer<typeof ReadCollectionSchema>;

/** Without a guid there was no such collection. */
export const ChangedCollectionSchema = outcomeOf({ collectionGuid: z.string().optional() });
export type ChangedCollection = z.infer<typeof ChangedCollectionSchema>;

/** `addedCount` leaves out what the collection had already. */
export const GrownCollectionSchema = outcomeOf({
  addedCount: z.int(),
  collectionGuid: z.string().optional(),
});
export type GrownCollection = z.infer<typeof GrownCollectionSchema>;

/** `vanishedCount` counts the items that were found to be gone just now. */
export const MarkedCollectionSchema = outcomeOf({ vanishedCount: z.int() });
export type MarkedCollection = z.infer<typeof MarkedCollectionSchema>;

export const SavedCollectionSchema = outcomeOf({ itemCount: z.int(), collectionGuid: z.string().optional() });
export type SavedCollection = z.infer<typeof SavedCollectionSchema>;

export const CollectionStatusChangeSchema = outcomeOf({ collectionGuid: z.string() });
export type CollectionStatusChange = z.infer<typeof CollectionStatusChangeSchema>;

export const CollectionOutcomeSchema = outcomeOf({});
export type CollectionOutcome = z.infer<typeof CollectionOutcomeSchema>;

export const LinkedProjectsSchema = z.object({ projects: z.array(LinkedProjectSchema) });
export type LinkedProjects = z.infer<typeof LinkedProjectsSchema>;

/** By their `_id`. */
export interface ProjectLink {
  readonly collectionId: number;
  readonly projectId: number;
}

export interface ProjectLinks {
  readonly links: readonly ProjectLink[];
}

export const SweptDraftsSchema = z.object({ deletedIds: z.array(z.int()) });
export type SweptDrafts = z.infer<typeof SweptDraftsSchema>;

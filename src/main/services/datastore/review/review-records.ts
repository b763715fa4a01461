import { z } from "zod";
import { EntryChangesSchema } from "../../../../../shared/imports/entry-changes.ts";
import { OfDatastoreGuidSchema } from "../inspection/inspection-records.ts";
import { TextPartSchema } from "./text-part.ts";

// What the window shows of a source's past.

const Count = z.int().min(0);
const MaybeInt = z.int().nullable();

export const GetTimelineRequestSchema = OfDatastoreGuidSchema.extend({
  limit: z.int().min(1).max(100).optional(),
  cursor: z.string().optional().describe("From the previous page"),
});
export type GetTimelineRequest = z.infer<typeof GetTimelineRequestSchema>;

const TimelineEventSchema = z.object({
  eventId: z.int(),
  /** Also that of the import. */
  guid: z.string(),
  type: z.enum(["import", "update", "delete", "reparse", "rewind"]),
  ctime: z.int(),
  /** Null where nothing of the event is kept. */
  sequence: MaybeInt,
  /** To which a rewind would bring back how the source was after it. Null where none can. */
  state: MaybeInt,
  addedBlocks: Count,
  changedBlocks: Count,
  deletedBlocks: Count,
  reparsedBlocks: Count,
  /** Null for older events of which it isn't known. */
  entries: EntryChangesSchema.nullable(),
  /**
   * Whether the event is the newest one, whether a rewind brought back how the source was after it or took the event
   * back, or none of these.
   */
  standing: z.enum(["current", "same", "undone", "past"]),
  /** When the state arose that a rewind brought back. */
  rewoundTo: z.object({ sequence: z.int(), ctime: MaybeInt }).nullable(),
});
export type TimelineEvent = z.infer<typeof TimelineEventSchema>;

export const GetTimelineResponseSchema = z.object({
  events: z.array(TimelineEventSchema),
  nextCursor: z.string().nullable(),
  /** Of an update that was cut off. The next one brings the event that tells of them. */
  hasInterruptedChanges: z.boolean(),
});
export type Timeline = z.infer<typeof GetTimelineResponseSchema>;

export const ListRewindsRequestSchema = z.object({
  vaultId: z.string().min(1),
  datastoreId: z.int().optional().describe("Only those of this datastore"),
  since: z.number().optional().describe("Milliseconds since the epoch"),
  limit: z.int().min(1).max(500).optional(),
  offset: Count.optional(),
});
export type ListRewindsRequest = z.infer<typeof ListRewindsRequestSchema>;

const RewindSchema = z.object({
  eventId: z.int(),
  ctime: z.int(),
  /** Both are null for a datastore that is gone and of which no name is kept. */
  datastoreId: MaybeInt,
  datastoreName: z.string().nullable(),
  /** When the state arose that it brought back. */
  targetTime: MaybeInt,
});
export type Rewind = z.infer<typeof RewindSchema>;

export const ListRewindsResponseSchema = z.object({
  rewinds: z.array(RewindSchema),
  /** Where to go on, if there are more. */
  nextOffset: MaybeInt,
});
export type RewindPage = z.infer<typeof ListRewindsResponseSchema>;

export const UnrepairableFilesSchema = z.object({
  count: z.int(),
  /** The first of them. */
  names: z.array(z.string()),
});
/** Files of a source that a repair leaves alone: the vault has no copy of them, or can read only the newest again. */
export type UnrepairableFiles = z.infer<typeof UnrepairableFilesSchema>;

export const GetChangesRequestSchema = OfDatastoreGuidSchema.extend({
  eventSequence: z.int().min(1),
  kind: z.enum(["added", "changed", "removed"]).optional(),
  withUnnoticed: z.boolean().optional().describe("Also tells of what a reader wouldn’t notice"),
  /** From the previous page, or that of a single change. */
  cursor: z.string().max(200).optional(),
  limit: z.int().min(1).max(200).optional(),
  /** Leaves nothing out of the texts. */
  isWhole: z.boolean().optional(),
});
export type GetChangesRequest = z.infer<typeof GetChangesRequestSchema>;

const BlockChangeSchema = z.object({
  sourceUid: z.string(),
  kind: z.enum(["added", "changed", "removed"]),
  parts: z.array(TextPartSchema),
  /** What else is different. */
  others: z.array(z.enum(["place", "time", "details"])),
  /** Where it can be read, and what it belongs to. The numbers are missing where that is gone. */
  place: z.object({ blockId: MaybeInt, rootId: MaybeInt, entryId: MaybeInt, title: z.string() }).nullable(),
  cursor: z.string(),
});
export type BlockChange = z.infer<typeof BlockChangeSchema>;

export const GetChangesResponseSchema = z.discriminatedUnion("found", [
  z.object({
    found: z.literal(true),
    /** Nothing was there before it. */
    isFirst: z.boolean(),
    changes: z.array(BlockChangeSchema),
    /** There may be more, even if this page has none. */
    nextCursor: z.string().nullable(),
  }),
  z.object({ found: z.literal(false), reason: z.enum(["nothing-kept", "cleaned-up", "changed-meanwhile"]) }),
]);
export type ChangesPage = z.infer<typeof GetChangesResponseSchema>;

export const GetFileChangesRequestSchema = OfDatastoreGuidSchema.extend({ eventSequence: z.int().min(1) });

const ChangedFilesSchema = z.object({
  count: Count,
  /** The first of them. */
  files: z.array(z.object({ name: z.string(), sizeBytes: Count })),
});
export const GetFileChangesResponseSchema = z.object({
  arrived: ChangedFilesSchema,
  gone: ChangedFilesSchema,
});
export type FileChanges = z.infer<typeof GetFileChangesResponseSchema>;

export const PreviewRewindRequestSchema = OfDatastoreGuidSchema.extend({ targetSequence: z.int() });
export type PreviewRewindRequest = z.infer<typeof PreviewRewindRequestSchema>;

const PreviewedEntriesSchema = z.object({
  count: Count,
  /** Their first texts. Of changed ones, what is different. */
  examples: z.array(z.array(TextPartSchema)),
});
export const PreviewRewindResponseSchema = z.object({
  returning: PreviewedEntriesSchema,
  changing: PreviewedEntriesSchema,
  leaving: PreviewedEntriesSchema,
  /** How many there are now. */
  entryCount: Count,
  /** There may be something to take back around the entries, such as the name of a folder. */
  hasChanges: z.boolean(),
  needsConsent: z.boolean(),
  /** Whether one can return to the present state: an interrupted update has left one that stands in no event. */
  isPresentKept: z.boolean(),
});
export type RewindPreview = z.infer<typeof PreviewRewindResponseSchema>;

export const CancelRewindRequestSchema = OfDatastoreGuidSchema.extend({
  isPreview: z.boolean().describe("Whether only a preview is no longer wanted"),
});
export const CancelRewindResponseSchema = z.object({ success: z.literal(true) });

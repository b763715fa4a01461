import { z } from "zod";

const COUNT = z.int().min(0);

export const InboxStatusCountsSchema = z.object({
  /** Also those that wait in the folder until there is room for their import. */
  pending: COUNT,
  imported: COUNT,
  duplicate: COUNT,
  unsupported: COUNT,
  failed: COUNT,
});
export type InboxStatusCounts = z.infer<typeof InboxStatusCountsSchema>;

export const InboxEntrySchema = z.object({
  rowId: z.int(),
  path: z.string(),
  status: z.enum(["pending", "imported", "unsupported", "failed"]),
  /** Why it was refused, or why its import failed. */
  reason: z.string().nullable(),
  /** The datastore that holds it. */
  datastoreGuid: z.string().nullable(),
  /** Its latest import, if one was begun. */
  importId: z.string().nullable(),
  /** When it was imported, or else noted last. */
  at: z.number(),
});
export type InboxEntry = z.infer<typeof InboxEntrySchema>;

export const InboxStatusSchema = z.object({
  enabled: z.boolean(),
  /** Whether new files are taken in as they come. Only the selected vault's inbox is followed. */
  isWatching: z.boolean(),
  /** Whether the system refuses to tell of new files, so that they are only found by looking every few minutes. */
  isUnreported: z.boolean(),
  /** Null when the vault is not known. */
  folderPath: z.string().nullable(),
  /** Whether it is the folder "Inbox" of the vault, rather than one that the user has chosen. */
  hasOwnFolder: z.boolean(),
  /** Why the folder can't be followed although the inbox is on. */
  problem: z.string().nullable(),
  counts: InboxStatusCountsSchema,
  /** The latest of each status, latest first. */
  entries: z.array(InboxEntrySchema),
});
export type InboxStatus = z.infer<typeof InboxStatusSchema>;

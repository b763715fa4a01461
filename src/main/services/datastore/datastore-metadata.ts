import { z } from "zod";
import { DatastoreIconValueSchema } from "./datastore-records.ts";

const CountSchema = z.string().regex(/^\d+$/).transform(Number);

/** The notes on a datastore that are shown to the user, each with the rule by which its stored text is read. */
export const SHOWN_METADATA = {
  icon: DatastoreIconValueSchema,
  contractVersion: z.string().min(1),
  lastSyncAt: CountSchema,
  lastSyncStatus: z.enum(["succeeded", "failed"]),
  lastSyncMode: z.enum(["fallback", "watcher"]),
  lastSyncChangedCount: CountSchema,
  lastSyncSkippedCount: CountSchema,
  lastSyncFailedCount: CountSchema,
  readwiseDataset: z.enum(["highlights", "reader"]),
} as const;

import { z } from "zod";
import { BROUGHT_BY_OTHERS } from "../../../../shared/imports/brought-by-others.ts";
import { LocalAiLastSyncKeys } from "../../../../shared/imports/local-ai.ts";
import { parseRecord } from "../../../../shared/values.ts";
import { DatastoreIconValueSchema } from "./datastore-records.ts";

const CountSchema = z.string().regex(/^\d+$/).transform(Number);

/** What later imports keep to, without the places that importers remember for themselves, of which there may be thousands. */
const SettingsSchema = z.string().transform((text) => {
  const { [BROUGHT_BY_OTHERS]: _, ...settings } = parseRecord(text) ?? {};
  return Object.fromEntries(Object.entries(settings).filter(([, value]) => typeof value !== "string"));
});

/** The notes on a datastore that are shown to the user, each with the rule by which its stored text is read. */
export const SHOWN_METADATA = {
  icon: DatastoreIconValueSchema,
  contractVersion: z.string().min(1),
  [LocalAiLastSyncKeys.lastSyncAt]: CountSchema,
  [LocalAiLastSyncKeys.lastSyncStatus]: z.enum(["succeeded", "failed"]),
  [LocalAiLastSyncKeys.lastSyncMode]: z.enum(["fallback", "watcher"]),
  [LocalAiLastSyncKeys.lastSyncChangedCount]: CountSchema,
  [LocalAiLastSyncKeys.lastSyncSkippedCount]: CountSchema,
  [LocalAiLastSyncKeys.lastSyncFailedCount]: CountSchema,
  filesystemScanOptions: SettingsSchema,
  "import.settings": SettingsSchema,
  /** Whether there is any. Where it lies is the importer's own affair. */
  followedPlace: z.string().transform(() => true),
  readwiseDataset: z.enum(["highlights", "reader"]),
} as const;

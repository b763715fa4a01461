import { z } from "zod";

const Count = z.int().optional();

/** What is read of an event package's `metadata.json`. An import that has not ended tells less. */
export const EventPackageMetadataReadSchema = z.object({
  datasourceName: z.string(),
  completedAt: z.string().optional(),
  stats: z.object({ totalBlocks: Count, added: Count }).optional(),
  files: z.object({ blocks: z.string().optional() }).optional(),
});
export type EventPackageMetadata = z.infer<typeof EventPackageMetadataReadSchema>;

/** The name of an event package's folder: its number in the datastore's history. */
export const EVENT_SEQUENCE_PATTERN = /^\d+$/;

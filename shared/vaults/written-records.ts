import { z } from "zod";

/** What is in a vault's database only, so that a rebuild takes it from the old one. */
export const WRITTEN_RECORDS = [
  "projects",
  "paragraphs",
  "collections",
  "collectedEntries",
  "packages",
  "tags",
  "derivedTexts",
  "inboxFiles",
  "foundFiles",
  "linkPreviews",
] as const;

export type WrittenRecord = (typeof WRITTEN_RECORDS)[number];

/** Null where nobody can tell how many there are. */
export const RecordCountSchema = z.object({ record: z.enum(WRITTEN_RECORDS), count: z.int().nullable() });
export type RecordCount = z.infer<typeof RecordCountSchema>;

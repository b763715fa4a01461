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

export const RecordCountSchema = z.object({
  /** "entries": of a source that only the old database holds. */
  record: z.enum([...WRITTEN_RECORDS, "entries"]),
  /** Null where nobody can tell how many there are. */
  count: z.int().nullable(),
});
export type RecordCount = z.infer<typeof RecordCountSchema>;

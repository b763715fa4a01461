import { z } from "zod";
import { parseRecord } from "../values.ts";

const Count = z.int().min(0);

export const EntryChangesSchema = z.object({
  added: Count,
  /** Of the added ones, those that aren't what their kind of source is said to hold. */
  others: Count.optional(),
  /** Each once, however many of its texts a reader would notice. */
  changed: Count,
  removed: Count,
  /** No entry has changed, but what is around them, such as the name of a folder. */
  isAround: z.literal(true).optional(),
  /** Nothing has changed in the source: Kestrune has only learned to read more of it. */
  isRepair: z.literal(true).optional(),
});
/** What an event did to its datastore, in the entries that people count. Of some older events it isn't known. */
export type EntryChanges = Readonly<z.infer<typeof EntryChangesSchema>>;

export const NO_ENTRY_CHANGES: EntryChanges = { added: 0, changed: 0, removed: 0 };

/** From the metadata of an event. */
export const readEntryChanges = (metadata: string | null | undefined): EntryChanges | undefined =>
  EntryChangesSchema.safeParse(parseRecord(metadata ?? undefined)?.entries).data;

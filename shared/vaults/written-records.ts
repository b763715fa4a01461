import { z } from "zod";

/** How much there is of something that only a vault's database holds, so that a rebuild takes it from the old one. */
export const RecordCountSchema = z.object({
  /** "entries": of a source that only the old database holds. */
  record: z.string(),
  /** What people call one and many of them. */
  names: z.tuple([z.string(), z.string()]).readonly(),
  /** Whether it comes together with others, so that people only hear of it where it is lost. */
  isPart: z.boolean(),
  /** Null where nobody can tell how many there are. */
  count: z.int().nullable(),
});
export type RecordCount = z.infer<typeof RecordCountSchema>;

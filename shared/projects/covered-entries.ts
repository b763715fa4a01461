import { z } from "zod";

/**
 * All that a project covers, each entry once: its documents, what its saved searches have found, and the entries of its
 * sources, the latest first. Of very many, not all are listed.
 */
export const CoveredEntriesSchema = z.object({ blockIds: z.array(z.int()) });
export type CoveredEntries = z.infer<typeof CoveredEntriesSchema>;

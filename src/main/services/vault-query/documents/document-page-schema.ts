/*
 * Describes one page of a document: its blocks, where to go on, and in limitations what was cut or
 * why nothing came.
 */
import { z } from "zod";

export const DocumentPageSchema = z.object({
  rootId: z.int(),
  blocks: z.array(
    z.object({
      id: z.int(),
      handle: z.string(),
      depth: z.int(),
      content: z.string(),
      truncated: z.boolean(),
    }),
  ),
  totalCount: z.int(),
  hasMore: z.boolean(),
  nextOffset: z.int().nullable(),
  limitations: z.array(z.string()),
});
export type DocumentPage = z.output<typeof DocumentPageSchema>;

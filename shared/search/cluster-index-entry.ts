import { z } from "zod";

/** Why a block stands for the hits below it. */
export const SearchClusterAnchorSelectionSchema = z.object({
  policy: z.enum(["nearest-titled-ancestor", "root"]),
  /** How far below the root of its tree the block is. */
  depth: z.int().nonnegative(),
  /** How many hits of its tree are in it, itself included. */
  hitCount: z.int().positive(),
});
export type AnchorSelection = z.output<typeof SearchClusterAnchorSelectionSchema>;

/** Hits that belong together: they are in the same document, thread or section. */
export const ClusterIndexEntrySchema = z.object({
  anchorSourceUid: z.string(),
  anchorTitle: z.string().nullable(),
  /** The best first. */
  descendantSourceUids: z.array(z.string()),
  anchorSelection: SearchClusterAnchorSelectionSchema,
  /** Whether the document itself was found. */
  anchorMatched: z.boolean(),
  /** Whether many hits are in it. */
  densitySignal: z.boolean(),
  anchorMatchSignal: z.boolean(),
});
export type ClusterIndexEntry = z.output<typeof ClusterIndexEntrySchema>;

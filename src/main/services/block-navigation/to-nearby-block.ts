import { z } from "zod";
import type { RelatedBlock } from "./queries/read-block-hierarchy.ts";

/** What is told of a block in short. */
export const ToldBlockSchema = z.object({
  id: z.int(),
  title: z.string().optional(),
  excerpt: z.string(),
  datastoreName: z.string(),
  speaker: z.string().optional().describe("Whose words it holds"),
  date: z.string().optional().describe("When it was written, or when an appointment begins"),
  notes: z.string().optional().describe("What a message answers, and how others reacted to it"),
});

/** What is told of a block beside the one that was asked for. */
export const NearbyBlockSchema = ToldBlockSchema.extend({
  distance: z
    .int()
    .optional()
    .describe("Of a sibling: -1 for the one right before the block, 1 for the one right after it"),
});
export type NearbyBlock = z.infer<typeof NearbyBlockSchema>;

export function toNearbyBlock({ relationship, depth, ...block }: RelatedBlock): NearbyBlock {
  return block;
}

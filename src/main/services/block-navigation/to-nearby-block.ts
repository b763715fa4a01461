import { z } from "zod";
import type { RelatedBlock } from "./queries/read-block-hierarchy.ts";

/** What is told of a block beside the one that was asked for. */
export const NearbyBlockSchema = z.object({
  id: z.int(),
  title: z.string().optional(),
  excerpt: z.string(),
  datastoreName: z.string(),
});
export type NearbyBlock = z.infer<typeof NearbyBlockSchema>;

export function toNearbyBlock({ id, title, excerpt, datastoreName }: RelatedBlock): NearbyBlock {
  return { id, ...(title && { title }), excerpt, datastoreName };
}

import { z } from "zod";

/** The consumer of temporary databases that the graph is. */
export const GRAPH_CONSUMER = "graph";

/** What a graph job projects: what an import has changed, or all blocks that the datastore holds by now. */
export const GraphJobSourceSchema = z.object({
  /** Only a whole datastore needs none. */
  tempDbPath: z.string().optional(),
  importId: z.string().optional(),
  vaultId: z.string(),
  datastoreGuid: z.string(),
  datasourceName: z.string().optional(),
  consumerName: z.literal(GRAPH_CONSUMER),
  reaugment: z.object({ rewindEventSequence: z.int() }).optional(),
  isWhole: z.boolean().optional(),
});
export type GraphJobSource = z.infer<typeof GraphJobSourceSchema>;

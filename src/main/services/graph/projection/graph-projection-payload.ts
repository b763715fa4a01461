/*
 * Defines the tasks that the graph projection accepts and the results it gives back. The payload
 * type is inferred from the schema, so the check at run time and the type cannot drift apart.
 * Tasks and outcomes both carry a kind, by which callers can tell them apart.
 */
import { z } from "zod";

export const GraphProjectionKind = {
  ADDED: "graph.added",
  MODIFIED: "graph.modified",
  DELETED: "graph.deleted",
} as const;
/**
 * Shares its name with the constant, so that one import brings both the values and their type.
 */
export type GraphProjectionKind = (typeof GraphProjectionKind)[keyof typeof GraphProjectionKind];

/** One task: blocks that an import added, changed or deleted in one datastore. */
export const GraphProjectionPayloadSchema = z.object({
  kind: z.enum(GraphProjectionKind),
  sourceUids: z.array(z.string()),
  /** Of blocks that have another name since, unless another block bears the old one now. */
  formerNames: z.record(z.string(), z.string()).default({}),
  importId: z.string(),
  vaultId: z.string(),
  datastoreGuid: z.string(),
  datasourceName: z.string(),
});
export type GraphProjectionPayload = z.infer<typeof GraphProjectionPayloadSchema>;

export function parseGraphProjectionPayload(payload: unknown): GraphProjectionPayload {
  const { data, error } = GraphProjectionPayloadSchema.safeParse(payload);
  // Parsed data is an object and therefore truthy. A formerNames that was left out is {} in it.
  if (data) return data;
  throw new Error(`invalid graph projection payload: ${z.prettifyError(error!)}`);
}

/**
 * The forms with a literal 0 are for tasks without any uids, for which no transaction is opened.
 */
type Outcome =
  | { readonly kind: "graph.added"; readonly added: 0 }
  | { readonly kind: "graph.added"; readonly processedBlocks: number; readonly assertionsWritten: number }
  | { readonly kind: "graph.modified"; readonly modified: 0 }
  | {
      readonly kind: "graph.modified";
      readonly processedBlocks: number;
      readonly upserted: number;
      readonly retracted: number;
      readonly vanished: number;
    }
  | { readonly kind: "graph.deleted"; readonly retractedCount: number };

export type GraphProjectionOutcome = Outcome;
export type GraphProjectionResult = Outcome & { readonly durationMs: number };

/*
 * Defines which blocks an export takes: a whole datastore, listed blocks or search results. The
 * field "type" decides which variant is checked, and the options for order, hierarchy and missing
 * blocks are the same in all three.
 */
import { z } from "zod";

const blockId = z.number().int();
const skipOrError = z.enum(["error", "skip"]);

/**
 * Spread into each variant, so that an option added here holds for all. A maxDepth of 0 is
 * refused; leaving it out sets no limit in the schema.
 */
const common = {
  order: z
    .object({
      by: z.enum(["input", "search-rank", "created-at", "updated-at", "block-id", "stable-tree"]),
      direction: z.enum(["asc", "desc"]).default("asc"),
    })
    .optional(),
  /** What comes along with the selected blocks. */
  hierarchy: z
    .object({
      mode: z.enum(["none", "children", "descendants", "entry-descendants", "ancestors"]),
      maxDepth: z.number().int().positive().optional(),
    })
    .optional(),
  onMissing: skipOrError.optional(),
  onCrossDatastoreBlock: skipOrError.optional(),
};

/** Which blocks of a datastore are exported. */
export const exportSelectionSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("datastore"), ...common }),
  z.object({ type: z.literal("block-ids"), blockIds: z.array(blockId).readonly(), ...common }),
  z.object({
    type: z.literal("search-results"),
    results: z.array(z.object({ blockId })).readonly().optional(),
    ...common,
  }),
]);
/**
 * The type before parsing, in which order.direction may be absent; the parsed value has "asc"
 * then.
 */
export type ExportSelection = z.input<typeof exportSelectionSchema>;
export type ExportSelectionType = ExportSelection["type"];

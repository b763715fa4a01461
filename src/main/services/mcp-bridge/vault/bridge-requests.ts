/*
 * Zod schemas for the requests that the vault methods take, with their defaults and bounds. Search
 * and lists refuse a limit outside 1 to 200, while the slice request corrects its numbers instead.
 */
import { z } from "zod";

const MAX_ITEMS = 200;
const MAX_BLOCKS = 1000;
const MAX_DEPTH = 100;

const Limit = z.int().min(1).max(MAX_ITEMS);

export const BridgeSearchRequestSchema = z.object({
  query: z.string(),
  limit: Limit.default(20),
  cursor: z.string().optional(),
  projectId: z.union([z.string(), z.int()]).optional(),
});

export const BridgeResourceListRequestSchema = z.object({
  type: z.enum(["datastore", "project", "context-package"]).optional(),
  limit: Limit.default(50),
  cursor: z.string().optional(),
});

export const BridgeResourceReadRequestSchema = z.object({ uri: z.string().min(1) });

export const BridgeProjectListRequestSchema = z.object({
  status: z.string().default("active"),
  limit: Limit.default(50),
  vaultId: z.string().optional(),
});

/** Takes whatever comes: what is out of bounds is brought within them. */
export const BridgeSliceRequestSchema = z.object({
  database: z.coerce.string(),
  targetBlockId: z.coerce.string(),
  maxDepth: within(0, MAX_DEPTH, MAX_DEPTH),
  limit: within(1, MAX_BLOCKS, MAX_BLOCKS),
  offset: within(0, Number.MAX_SAFE_INTEGER, 0),
});

/**
 * What isn't a number becomes `otherwise`; the rest is cut to a whole number and then clamped.
 * With bounds 1 and 1000, 2.7 gives 2, 0 gives 1, 5000 gives 1000, and the string "5" gives the
 * default.
 */
function within(least: number, most: number, otherwise: number) {
  return z
    .number()
    .catch(otherwise)
    .transform((value) => Math.min(Math.max(Math.trunc(value), least), most));
}

/*
 * Describes one category's line in a fidelity result: a name from a fixed list, a traffic-light
 * colour, and a note that may be null but not absent.
 */
import { z } from "zod";

export const FIDELITY_USER_CATEGORIES = [
  "Records",
  "Content",
  "Formatting",
  "Dates",
  "Tags",
  "Media",
] as const;
export type FidelityUserCategory = (typeof FIDELITY_USER_CATEGORIES)[number];

export const FidelityCategorySummarySchema = z.object({
  category: z.enum(FIDELITY_USER_CATEGORIES),
  label: z.string(),
  indicator: z.enum(["green", "yellow", "red"]),
  note: z.string().nullable(),
});
export type FidelityCategorySummary = z.infer<typeof FidelityCategorySummarySchema>;

import { z } from "zod";
import { SourceSelectorSchema } from "../context-packages/source-selector.ts";

/** Exports also take sources as a whole, however much they hold. */
export const exportSelectorSchema = z.discriminatedUnion("type", [
  ...SourceSelectorSchema.options,
  z.object({
    type: z.literal("whole-sources"),
    datastoreIds: z
      .array(z.int())
      .optional()
      .describe("All of the vault, with its projects, unless some are named"),
  }),
]);
export type ExportSelector = z.infer<typeof exportSelectorSchema>;

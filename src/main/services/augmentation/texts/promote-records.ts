/*
 * Checks what a call to keep a derived text brings in and hands back; the text is trimmed before
 * its length is tested, so one of blanks alone is refused.
 */
import { z } from "zod";

export const PromoteInputSchema = z.object({
  sourceBlockId: z.int().positive().describe("The block that the text was derived from"),
  actionId: z.string().describe("The action that derived it, such as augment.summarize"),
  outputText: z.string().trim().min(1).describe("The text to keep"),
});
export type PromoteInput = z.infer<typeof PromoteInputSchema>;

export const PromoteOutputSchema = z.object({
  producedBlockId: z.int(),
  status: z.enum(["created", "updated"]),
  sourceBlockId: z.int(),
  actionId: z.string(),
});
export type PromoteOutput = z.infer<typeof PromoteOutputSchema>;

import { z } from "zod";

/** A piece of a text and of what it was before. A "gap" stands for characters that are left out. */
export const TextPartSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.enum(["same", "old", "new"]), text: z.string() }),
  z.object({ kind: z.literal("gap"), length: z.int().min(1) }),
]);
export type TextPart = z.infer<typeof TextPartSchema>;

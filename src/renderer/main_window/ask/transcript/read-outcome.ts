import { z } from "zod";

const OutsideOutcomeSchema = z.union([
  // As it is kept, beside what only the assistant's program needs.
  z
    .object({ vendorCallId: z.string().nullable(), output: z.unknown().optional() })
    .transform(({ output }) => output),
  // As it was just told.
  z
    .object({ content: z.array(z.object({ text: z.string() })), structuredContent: z.unknown().optional() })
    .transform(({ content, structuredContent }) =>
      structuredContent ? { structuredContent } : content.map(({ text }) => text).join("\n"),
    ),
]);

/** What a tool gave back, out of the wrapping in which assistants outside get it. */
export function readOutcome(result: unknown): unknown {
  const { success, data } = OutsideOutcomeSchema.safeParse(result);
  return success ? data : result;
}

/*
 * Defines a handler that logs a document's id, pauses for a tenth of a second and answers with the
 * moment the pause ended; it neither reads nor changes the document.
 */
import { z } from "zod";
import { wait } from "../../../libs/wait.ts";
import type { HandlerDefinition } from "./handler-registry.ts";

const PROCESSING_MS = 100;

const DocumentSchema = z.object({
  documentId: z.string(),
  options: z.object({ format: z.string().optional() }).optional(),
});

/** Shows how a handler works: it takes its time and tells when it was done. */
export const processDocument: HandlerDefinition<z.output<typeof DocumentSchema>, { processedAt: Date }> = {
  name: "process-document",
  schema: DocumentSchema,
  returnSchema: z.object({ processedAt: z.date() }),
  handler: async ({ documentId, options }, { executionId, logger }) => {
    logger.info("Processing document", { documentId, format: options?.format, executionId });
    await wait(PROCESSING_MS);
    // Taken after the wait, so it marks the end of the work and not its start.
    const processedAt = new Date();
    logger.info("Document processed successfully", { documentId, processedAt });
    return { processedAt };
  },
};

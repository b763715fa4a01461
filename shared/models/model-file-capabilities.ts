/*
 * Checks such data at run time; the annotation ties it to `ModelFileCapabilities`, so a required
 * field added only to the interface stops the compiler here.
 */
import { z } from "zod";
import type { ModelFileCapabilities } from "./model-info.ts";

export const ModelFileCapabilitiesSchema: z.ZodType<ModelFileCapabilities> = z.object({
  imageInput: z.boolean(),
  audioInput: z.boolean(),
  documentInput: z.boolean(),
  supportedMimeTypes: z.array(z.string()),
  maxFileSize: z.number(),
  maxFilesPerTurn: z.number(),
  maxAttachmentTokens: z.number(),
  delivery: z.enum(["prompt", "workspace-materialized"]),
  requiresEgressConsent: z.boolean(),
});

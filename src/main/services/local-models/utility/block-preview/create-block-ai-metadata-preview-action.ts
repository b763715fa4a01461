import { z } from "zod";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import { defineAction } from "../../../action-registry/define-action.ts";
import type { BlockMetadataPreviews, BlockPreviewParts } from "./block-metadata-previews.ts";
import { BlockAiMetadataPreviewSchema } from "./normalize-metadata-preview.ts";

const BlockIdsSchema = z.union([z.array(z.int()), z.array(z.string())]);

const InputSchema = z.object({
  blockIds: BlockIdsSchema.describe("The `_id`s of blocks, or the ids that they have in their sources"),
  database: z.string().optional().describe("vault-{id}; the active vault alone is open"),
});

const OutputSchema = z.object({
  ok: z.boolean(),
  target: z
    .object({ database: z.string(), blockIds: BlockIdsSchema, blockCount: z.int(), inputChars: z.int() })
    .optional(),
  preview: BlockAiMetadataPreviewSchema.optional(),
  diagnostics: z.record(z.string(), z.unknown()).optional(),
  error: z.object({ code: z.string(), message: z.string() }).optional(),
  warnings: z.array(z.string()),
});

export type BlockAiMetadataPreviewInput = z.infer<typeof InputSchema>;
/** What was refused or failed is an answer too. */
export type BlockAiMetadataPreviewResult = z.infer<typeof OutputSchema>;

/** Lets the window show what the utility model makes of a few blocks. Nothing of it is stored. */
export function createBlockAiMetadataPreviewAction(parts: BlockPreviewParts): ActionDefinition {
  let previews: BlockMetadataPreviews | undefined;
  return defineAction({
    id: "block.previewAiMetadata",
    name: "Preview Block AI Metadata",
    description:
      "Have the local utility model suggest a title, a summary, labels and a kind for a few blocks",
    domain: "block",
    inputSchema: InputSchema,
    outputSchema: OutputSchema,
    vaultScoped: true,
    dataScope: undefined,
    surfaces: ["in-app"],
    agentExposable: false,
    sideEffectClass: "read",
    tags: ["block", "ai", "local-utility", "metadata", "preview", "read"],
    // No limit of its own: the model's begins once it has done what others have asked it for.
    concurrencyPolicy: "sequential",
    execute: async (input, invocation) => {
      const { BlockMetadataPreviews } = await import("./block-metadata-previews.ts");
      previews ??= new BlockMetadataPreviews(parts);
      return previews.preview(input, invocation);
    },
  });
}

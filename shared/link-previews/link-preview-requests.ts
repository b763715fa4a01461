import { z } from "zod";
import { LinkPreviewSchema } from "./link-preview.ts";

const LONGEST_URL = 16_384;

const VaultIdSchema = z.string().nonempty().optional();
const SourceUrlSchema = z.string().max(LONGEST_URL);

/** Without a vault, each request is about the active one. */
export const GenerateLinkPreviewRequestSchema = z.object({
  vaultId: VaultIdSchema,
  sourceUrl: SourceUrlSchema,
  /** Fetches the page even when there is a preview already. */
  refresh: z.boolean().optional(),
  includeRawMetadata: z.boolean().optional(),
  /** Keeps copies of the pictures in the vault, unless it is false. */
  downloadImages: z.boolean().optional(),
});

export const GetLinkPreviewRequestSchema = z.object({
  vaultId: VaultIdSchema,
  id: z.string().optional(),
  sourceUrl: SourceUrlSchema.optional(),
});

export const ClearLinkPreviewsRequestSchema = z.object({ vaultId: VaultIdSchema });

export const GeneratedLinkPreviewSchema = z.object({ preview: LinkPreviewSchema });
export const FoundLinkPreviewSchema = z.object({ preview: LinkPreviewSchema.nullable() });
export const ClearedLinkPreviewsSchema = z.object({ cleared: z.literal(true), vaultId: z.string() });

export type GenerateLinkPreviewRequest = z.infer<typeof GenerateLinkPreviewRequestSchema>;
export type GetLinkPreviewRequest = z.infer<typeof GetLinkPreviewRequestSchema>;
export type ClearLinkPreviewsRequest = z.infer<typeof ClearLinkPreviewsRequestSchema>;
export type GeneratedLinkPreview = z.infer<typeof GeneratedLinkPreviewSchema>;
export type FoundLinkPreview = z.infer<typeof FoundLinkPreviewSchema>;
export type ClearedLinkPreviews = z.infer<typeof ClearedLinkPreviewsSchema>;

import { z } from "zod";
import { LinkPreviewStatusSchema } from "../data-grid/ui-block.ts";

/** A stored picture of a link preview under an address that the window can load. */
export const LinkPreviewLocalUriSchema = z.string().startsWith("kestrune://local/");

const StoredPictureSchema = z.object({
  /** Where the picture is on the web. */
  sourceUrl: z.string(),
  /** The copy in the vault, if there is one. */
  localUri: LinkPreviewLocalUriSchema.optional(),
  sha256: z.string().optional(),
});

const LinkPreviewFaviconSchema = StoredPictureSchema;

const LinkPreviewImageSchema = StoredPictureSchema.extend({
  /** Which part of the page named it. */
  source: z.string(),
  width: z.int().optional(),
  height: z.int().optional(),
  alt: z.string().optional(),
  mimeType: z.string().optional(),
});

/** What is known of a web page without visiting it, or why nothing is. */
export const LinkPreviewSchema = z.object({
  id: z.string(),
  /** As it was asked for. */
  sourceUrl: z.string(),
  /** The page that answered. */
  finalUrl: z.string(),
  canonicalUrl: z.string().optional(),
  title: z.string().optional(),
  description: z.string().optional(),
  siteName: z.string().optional(),
  publisher: z.string().optional(),
  author: z.string().optional(),
  type: z.string().optional(),
  lang: z.string().optional(),
  image: LinkPreviewImageSchema.optional(),
  favicon: LinkPreviewFaviconSchema.optional(),
  /** ISO 8601. */
  fetchedAt: z.string(),
  /** From then on it counts as absent. */
  expiresAt: z.string().optional(),
  /** "ready" for a preview that can be shown. */
  status: LinkPreviewStatusSchema,
  errorCode: z.string().optional(),
  provenance: z.object({
    extractionMethod: z.enum(["opengraph", "twitter", "jsonld", "html", "fallback"]),
    parserVersion: z.string(),
  }),
  rawMetadata: z.record(z.string(), z.unknown()).optional(),
});

export type LinkPreview = z.infer<typeof LinkPreviewSchema>;
export type LinkPreviewImage = z.infer<typeof LinkPreviewImageSchema>;
export type LinkPreviewFavicon = z.infer<typeof LinkPreviewFaviconSchema>;
export type ExtractionMethod = LinkPreview["provenance"]["extractionMethod"];

import { z } from "zod";

export const PROJECTION_LAYOUTS = ["per-root", "single-file", "by-template"] as const;
export type ProjectionLayout = (typeof PROJECTION_LAYOUTS)[number];

/** How block trees become Markdown documents. Whatever is left out has a default. */
export const markdownProjectionRequestSchema = z.object({
  profile: z.string().optional(),
  artifactLayout: z.enum(PROJECTION_LAYOUTS).optional(),
  frontmatter: z
    .object({
      /**
       * "none" writes no front matter, "standard" and "full" write all, any other, such as the window's "short", leaves out
       * the export and the datastore.
       */
      mode: z.string().optional(),
      sourceMetadata: z.string().optional(),
    })
    .optional(),
  templateHints: z
    .object({ forceTemplateId: z.string().optional(), preferredTemplateIds: z.array(z.string()).optional() })
    .optional(),
  includeLossinessReport: z.boolean().optional(),
});
export type MarkdownProjectionRequest = z.infer<typeof markdownProjectionRequestSchema>;

export const exportOptionsSchema = z.object({
  /**
   * What gets a document of its own: each tree, or each entry, in the folders of its source. Tables never ask. Without it,
   * each tree does.
   */
  documentPer: z.enum(["root", "entry"]).optional(),
  /** Writes a manifest and a loss report beside the files, and front matter into Markdown. */
  includeMetadata: z.boolean().optional(),
  flattenHierarchy: z.boolean().optional(),
  /** What stands in the text where a reference leads nowhere in the export. */
  referenceStrategy: z.enum(["preserve", "strip", "placeholder", "comment"]).optional(),
  maxUnresolvedPercent: z.number().optional(),
  debug: z.boolean().optional(),
  markdownHtmlPassthrough: z.boolean().optional(),
  activeProfiles: z.array(z.string()).optional(),
  /** By the id of a transform rule. */
  ruleOverrides: z.record(z.string(), z.boolean()).optional(),
  markdownProjection: markdownProjectionRequestSchema.optional(),
  csvVariant: z.enum(["raw", "transform-flattened"]).optional(),
});
export type ExportOptions = z.infer<typeof exportOptionsSchema>;

/*
 * Declares what can be learnt about a mail as zod schemas and infers the TypeScript types from
 * them, so that the check and the type change together. The smaller schemas are combined in
 * EmailMetadataSchema: patterns and context must be complete, the processing and metric parts may
 * be filled in field by field, and the parts after them may be absent altogether.
 * createDefaultContext supplies a context to start from that satisfies its schema.
 */
import { z } from "zod";

export const EmailPatternSchema = z.object({
  type: z.string(),
  confidence: z.number().min(0).max(1),
  /** The text that the pattern covers. */
  content: z.string(),
  /** A span of the content. */
  location: z.object({ start: z.number(), end: z.number() }),
  metadata: z.record(z.string(), z.unknown()).optional(),
});

/**
 * The two groups of flags must be there, but each flag in them may be missing: an empty object
 * passes for either.
 */
export const EmailContextSchema = z.object({
  conversationDepth: z.int(),
  isReply: z.boolean(),
  isForward: z.boolean(),
  hasAttachments: z.boolean(),
  clientInfo: z.object({ client: z.string() }),
  securityFlags: z
    .object({
      hasSuspiciousLinks: z.boolean(),
      hasExternalImages: z.boolean(),
      hasTrackingPixels: z.boolean(),
      riskScore: z.number(),
    })
    .partial(),
  processingFlags: z
    .object({
      requiresSpecialHandling: z.boolean(),
      contentLanguage: z.string(),
      encoding: z.string(),
      contentType: z.string(),
    })
    .partial(),
});

const ProcessingInfoSchema = z.object({
  pluginsExecuted: z.array(z.string()),
  processingTime: z.number(),
  memoryUsed: z.number(),
  warnings: z.array(z.string()),
  errors: z.array(z.string()),
});

/**
 * The scales differ: assessQuality compares complexityScore with 0.8, but imageCount with 10.
 */
const ContentMetricsSchema = z.object({
  totalNodes: z.number(),
  textNodes: z.number(),
  elementNodes: z.number(),
  linkCount: z.number(),
  imageCount: z.number(),
  wordCount: z.number(),
  complexityScore: z.number(),
});

/**
 * No range is enforced here. assessQuality takes the scores to be out of 100 and needs all four
 * for its mean.
 */
const QualityMetricsSchema = z.object({
  structureScore: z.number(),
  accessibilityScore: z.number(),
  completenessScore: z.number(),
  securityScore: z.number(),
});

/**
 * Optional as a whole in the metadata, but once it is there, all four texts besides the noted one
 * are required.
 */
const ContentVersionsSchema = z.object({
  markdown: z.string(),
  /** The markdown with notes of the formats that it leaves out, where there are any. */
  noted: z.string().optional(),
  /** It says nothing but what the pictures are called. */
  isOfPictures: z.boolean().optional(),
  plainText: z.string(),
  /** Without the lines that companies and phones put below a mail. */
  primaryContent: z.string(),
  primaryPlainText: z.string(),
});

/**
 * A heading level outside 1 to 6 is refused, and so is a section whose type is anything but
 * "body".
 */
const ContentStructureSchema = z.object({
  headings: z.array(z.object({ level: z.int().min(1).max(6), text: z.string() })),
  sections: z.array(z.object({ type: z.literal("body"), content: z.string(), wordCount: z.number() })),
  hasLists: z.boolean(),
  hasTables: z.boolean(),
  hasLinks: z.boolean(),
  hasImages: z.boolean(),
});

const ExtractedLinkSchema = z.object({
  url: z.string(),
  text: z.string(),
  /** What stands around the link. */
  context: z.string(),
  isUnsubscribe: z.boolean(),
  isTracking: z.boolean(),
  position: z.int(),
  title: z.string().optional(),
});

/**
 * Sizes must be numbers, so an attribute such as "600" has to be converted before it fits. A
 * missing alt text has to be given as a string too, since only the sizes and the title may be left
 * out.
 */
const ExtractedImageSchema = z.object({
  src: z.string(),
  alt: z.string(),
  width: z.number().optional(),
  height: z.number().optional(),
  isTracking: z.boolean(),
  title: z.string().optional(),
  position: z.int(),
});

/** What a run finds out about a mail. Each plugin adds fields of its own. */
export const EmailMetadataSchema = z.object({
  patterns: z.array(EmailPatternSchema),
  context: EmailContextSchema,
  processingInfo: ProcessingInfoSchema.partial(),
  contentMetrics: ContentMetricsSchema.partial(),
  qualityMetrics: QualityMetricsSchema.partial(),
  contentVersions: ContentVersionsSchema.optional(),
  contentStructure: ContentStructureSchema.optional(),
  securityHardening: z
    .object({ dangerousElementsRemoved: z.int(), eventHandlersStripped: z.int(), urlsCleaned: z.int() })
    .optional(),
  extractedLinks: z.array(ExtractedLinkSchema).optional(),
  linkStatistics: z
    .object({ totalLinks: z.int(), trackingLinks: z.int(), unsubscribeLinks: z.int() })
    .optional(),
  extractedImages: z.array(ExtractedImageSchema).optional(),
  imageStatistics: z
    .object({ totalImages: z.int(), trackingPixels: z.int(), trackingPixelsRemoved: z.int() })
    .optional(),
  sanitization: z.object({ nodesRemoved: z.int(), mode: z.string() }).optional(),
  textEncodingCleaning: z
    .object({ charactersFixed: z.int(), softHyphensRemoved: z.int(), zeroWidthCharsRemoved: z.int() })
    .optional(),
  previewTextRemoval: z.object({ elementsRemoved: z.int() }).optional(),
});

export type EmailPattern = z.infer<typeof EmailPatternSchema>;
export type EmailContext = z.infer<typeof EmailContextSchema>;
/**
 * This type and the next two come from the full schemas, so all their fields are required. The
 * same parts inside EmailMetadata come from partial ones, where each field may be undefined.
 */
export type ContentMetrics = z.infer<typeof ContentMetricsSchema>;
export type QualityMetrics = z.infer<typeof QualityMetricsSchema>;
export type ProcessingInfo = z.infer<typeof ProcessingInfoSchema>;
export type ContentStructure = z.infer<typeof ContentStructureSchema>;
export type ExtractedLink = z.infer<typeof ExtractedLinkSchema>;
export type ExtractedImage = z.infer<typeof ExtractedImageSchema>;
export type EmailMetadata = z.infer<typeof EmailMetadataSchema>;

/**
 * Builds new objects on each call, nested ones included, so what is written into the context of
 * one mail doesn't show up in that of another.
 */
export function createDefaultContext(): EmailContext {
  return {
    conversationDepth: 0,
    isReply: false,
    isForward: false,
    hasAttachments: false,
    clientInfo: { client: "unknown" },
    securityFlags: {
      hasSuspiciousLinks: false,
      hasExternalImages: false,
      hasTrackingPixels: false,
      riskScore: 0,
    },
    processingFlags: {
      requiresSpecialHandling: false,
      contentLanguage: "en",
      encoding: "utf-8",
      contentType: "text/html",
    },
  };
}

/*
 * Describes what a parse gives its caller: either an error, or the tree with its metadata, the
 * figures of the run and an assessment of its quality.
 */
import type { Root } from "hast";
import type { ContentMetrics, EmailMetadata, ProcessingInfo, QualityMetrics } from "./email-metadata.ts";
import type { EmailParserError } from "./email-parser-error.ts";

export interface EmailIssue {
  readonly type: "structure" | "performance" | "accessibility";
  readonly severity: "medium" | "high";
  readonly description: string;
  readonly suggestion: string;
}

export interface QualityAssessment {
  readonly overallScore: number;
  readonly issues: readonly EmailIssue[];
  readonly recommendations: readonly string[];
}

export interface ParsedEmail {
  readonly ast: Root;
  /**
   * These three may still be empty while plugins run. Here they have to be complete.
   */
  readonly metadata: EmailMetadata & {
    readonly processingInfo: ProcessingInfo;
    readonly contentMetrics: ContentMetrics;
    readonly qualityMetrics: QualityMetrics;
  };
  readonly processingInfo: {
    /** In milliseconds. */
    readonly totalTime: number;
    /**
     * In the order in which they were begun, with those that failed.
     */
    readonly pluginExecutionOrder: readonly string[];
    /** In bytes. */
    readonly memoryPeak: number;
    readonly cacheHits: number;
    readonly warnings: readonly string[];
    readonly errors: readonly string[];
  };
  readonly qualityAssessment: QualityAssessment;
}

/**
 * Checking success tells the compiler which of the two is there. The undefined counterparts let
 * either be read without that check.
 */
export type EmailParseOutcome =
  | { readonly success: true; readonly data: ParsedEmail; readonly error?: undefined }
  | { readonly success: false; readonly data?: undefined; readonly error: EmailParserError };

/*
 * Describes the parser's configuration, with limits and a default for nearly every setting, so
 * that a caller may give just the settings that differ. Parsing an empty object yields a complete
 * configuration, and a value out of range is refused rather than adjusted.
 */
import { z } from "zod";

const Severity = z.enum(["low", "medium", "high", "critical"]);
const MEBIBYTE = 1024 * 1024;

const GlobalOptions = z.object({
  preserveWhitespace: z.boolean().default(false),
  removeComments: z.boolean().default(true),
  validateStructure: z.boolean().default(true),
  enableSecurityChecks: z.boolean().default(true),
  enablePerformanceMonitoring: z.boolean().default(false),
  /** In milliseconds. */
  maxProcessingTime: z.int().min(1000).max(60_000).default(10_000),
  /** In bytes. */
  maxMemoryUsage: z
    .int()
    .min(MEBIBYTE)
    .default(50 * MEBIBYTE),
  errorRecovery: z.boolean().default(true),
  logLevel: z.enum(["none", "error", "warn", "info", "debug"]).default("warn"),
});

const Validation = z.object({
  strictMode: z.boolean().default(false),
  validateInputHtml: z.boolean().default(true),
  validateOutputAst: z.boolean().default(false),
  enforceSchemas: z.boolean().default(true),
  customValidators: z.array(z.string()).default([]),
});

/**
 * Because scanForThreats is true by default, switching off enableSanitization alone is refused:
 * both must be set to false together.
 */
const Security = z
  .object({
    enableSanitization: z.boolean().default(true),
    allowedTags: z.array(z.string()).optional(),
    blockedTags: z.array(z.string()).default(["script", "iframe", "embed", "object"]),
    allowedAttributes: z.record(z.string(), z.array(z.string())).default({}),
    scanForThreats: z.boolean().default(true),
    maxThreatLevel: Severity.default("medium"),
  })
  .refine(({ scanForThreats, enableSanitization }) => enableSanitization || !scanForThreats, {
    message: "Security scanning requires sanitization to be enabled",
  });

const Performance = z.object({
  enableCaching: z.boolean().default(false),
  cacheSize: z.int().min(0).default(100),
  enableProfiling: z.boolean().default(false),
  lazyPluginLoading: z.boolean().default(false),
  streamProcessing: z.boolean().default(false),
  /** In bytes. */
  chunkSize: z
    .int()
    .min(1024)
    .default(64 * 1024),
});

/** What happens when a plugin fails. All but "throw" go on with the tree that it got. */
const ErrorPolicy = z.enum(["warn", "throw", "skip", "fallback"]);

/**
 * The loose object keeps a plugin's own options, which a plain one would drop. The other groups
 * use prefault, which sends the empty object through the schema and so fills in the inner
 * defaults; with default, a missing group would stay empty.
 */
export const EmailParserConfigSchema = z.object({
  plugins: z.record(z.string(), z.looseObject({ errorHandling: ErrorPolicy.optional() })).default({}),
  globalOptions: GlobalOptions.prefault({}),
  validation: Validation.prefault({}),
  security: Security.prefault({}),
  performance: Performance.prefault({}),
});

export type EmailParserConfig = z.infer<typeof EmailParserConfigSchema>;
/**
 * What a caller may write, with defaults left out; the type above is what parsing returns, with
 * them filled in.
 */
export type EmailParserConfigInput = z.input<typeof EmailParserConfigSchema>;

import { isRecord } from "../../../shared/values.ts";

// Diagnostics leave the place where the user's content lives. What the user wrote, received or named is
// replaced by markers that tell only its kind and size.

const MAX_DEPTH = 6;
const MAX_ENTRIES = 50;
const LONG_STRING_CHARS = 512;

const SAFE_KEYS: ReadonlySet<string> = new Set([
  "category",
  "code",
  "currentStage",
  "datasourceName",
  "datastoreGuid",
  "datastoreId",
  "datastoreName",
  "eventType",
  "executionId",
  "failureCategory",
  "failedStage",
  "heapStage",
  "importId",
  "kind",
  "lastCompletedStage",
  "metric",
  "name",
  "platform",
  "pluginId",
  "priorityTier",
  "phase",
  "rawWorkerStage",
  "rssStage",
  "scheduleTaskId",
  "scope",
  "severity",
  "stage",
  "status",
  "tableName",
  "triggeredBy",
  "type",
  "vaultId",
  "workerKind",
]);

type SensitiveKind = "mime" | "hash" | "contact" | "string" | "path" | "header" | "long-string";

// The first rule that matches decides.
const KEY_RULES: readonly (readonly [SensitiveKind, RegExp])[] = [
  ["mime", /(?:mime|mime_?type|content_?type)$/i],
  ["hash", /sha256|hash|checksum|digest|resource_?uri/i],
  ["contact", /^(?:from|to|cc|bcc|emails?|participants?)$/i],
  [
    "string",
    /path|file|source|subject|body|header|participant|sender|recipient|attachment|raw|content|sql|query|stack/i,
  ],
];

const VALUE_RULES: readonly (readonly [SensitiveKind, RegExp])[] = [
  ["hash", /\bres:\/\/[0-9a-f]{16}|\b[0-9a-f]{32,}\b/i],
  ["path", /(?:^|[\s"'([{])(?:\/(?:Users|Volumes|private|tmp|home)\/|file:\/\/|[A-Za-z]:\\|\\\\)/],
  ["contact", /[a-z0-9._%+-]@[a-z0-9.-]+\.[a-z]{2}/i],
  ["header", /\b(?:Subject|From|To|Cc|Bcc|Message-ID|Content-Type|Content-Disposition):/i],
];

/** Keeps a payload's structure, numbers and identifying fields, and replaces every other text by a marker. */
export function redactForEventStore(value: unknown): unknown {
  return redactDiagnosticValue(value, "", 0);
}

/** The summary under which an event is stored. Only events about imports can quote the user's content. */
export function redactEventSummary(eventType: string, summary: string): string {
  if (!isImportFamilyEventType(eventType)) return summary;
  if (eventType.endsWith(".failed")) return redactFailureSummary(summary);
  const kind = classifySensitiveString(summary);
  return kind ? marker(kind, summary) : summary;
}

export interface FailureDetails {
  readonly message?: string;
  readonly stack?: string;
  readonly inspect?: string;
}

/**
 * Keeps what a failure is called and hides what it says.
 * @uncalled For failures that are written down outside of an event.
 */
export function redactFailureDetails<Details extends FailureDetails>(details: Details): Details {
  const { message, stack, inspect } = details;
  return {
    ...details,
    ...(message && { message: marker(classifySensitiveString(message) ?? "string", message) }),
    ...(stack && { stack: marker("stack", stack) }),
    ...(inspect && { inspect: marker(classifySensitiveString(inspect) ?? "string", inspect) }),
  };
}

export function redactSqlParams(params?: readonly unknown[]): unknown[] | undefined {
  return params?.map((param) => {
    if (isPlainFact(param)) return param;
    if (typeof param === "bigint") return "[redacted:bigint]";
    if (typeof param === "string") return `[redacted:string length=${param.length}]`;
    if (ArrayBuffer.isView(param)) return `[redacted:buffer bytes=${param.byteLength}]`;
    if (Array.isArray(param)) return `[redacted:array length=${param.length}]`;
    if (isRecord(param)) return `[redacted:object keys=${Object.keys(param).length}]`;
    return "[redacted:value]";
  });
}

export function isImportFamilyEventType(eventType?: string): boolean {
  return /^(?:import|update|reparse)\./.test(eventType ?? "");
}

function redactDiagnosticValue(value: unknown, key: string, depth: number): unknown {
  if (isPlainFact(value)) return value;
  if (typeof value === "bigint") return "[redacted:bigint]";
  if (typeof value === "string") return redactDiagnosticString(value, key);
  if (ArrayBuffer.isView(value)) return `[redacted:buffer bytes=${value.byteLength}]`;
  if (Array.isArray(value)) return { __redacted: "array", length: value.length };
  if (!isRecord(value)) return "[redacted:value]";
  if (isResourceReference(value) && !isPrimaryFailure(value)) return summarizeResourceReference(value);
  const entries = Object.entries(value);
  if (depth >= MAX_DEPTH) return { __redacted: "object", keys: entries.length, maxDepthReached: true };
  const kept = entries
    .slice(0, MAX_ENTRIES)
    .map(([name, member]) => [name, redactDiagnosticValue(member, name, depth + 1)] as const);
  const left = entries.length - kept.length;
  return { ...Object.fromEntries(kept), ...(left > 0 && { __truncatedKeys: left }) };
}

function redactDiagnosticString(value: string, key: string): string {
  if (SAFE_KEYS.has(key) || isInterruption(value, key) || isExplanation(value, key)) return value;
  const kind = classifySensitiveString(value, key) ?? "string";
  return kind === "mime" ? mimeFamily(value) : marker(kind, value);
}

// By this reason the user learns that an import did not fail by itself. Other reasons can quote what was imported.
function isInterruption(value: string, key: string): boolean {
  return key === "reason" && value === "interrupted";
}

// Why an import failed, in words of our own.
function isExplanation(value: string, key: string): boolean {
  return key === "explanation" && classifySensitiveString(value) === undefined;
}

function classifySensitiveString(value: string, key = ""): SensitiveKind | undefined {
  const rule =
    KEY_RULES.find(([, pattern]) => pattern.test(key)) ??
    VALUE_RULES.find(([, pattern]) => pattern.test(value));
  return rule?.[0] ?? (value.length > LONG_STRING_CHARS ? "long-string" : undefined);
}

// "Import failed — failed at parsing — <what the parser said>": only the last part can quote content.
function redactFailureSummary(summary: string): string {
  const segments = summary.split(" — ");
  const known = segments[1]?.startsWith("failed at ") ? 2 : 1;
  if (segments.length <= known) return summary;
  const errorMessage = segments.slice(known).join(" — ");
  return [...segments.slice(0, known), marker("error-message", errorMessage)].join(" — ");
}

function isResourceReference(value: Record<string, unknown>): boolean {
  return [value.resource_uri, value.resourceUri, value.sha256, value.hash].some(isString);
}

function isPrimaryFailure(value: Record<string, unknown>): boolean {
  return value.version === 1 && value.kind === "primary-failure";
}

function summarizeResourceReference(value: Record<string, unknown>): Record<string, unknown> {
  const mimeType = [value.mime_type, value.mimeType].find(isString);
  const sizeBytes = [value.sizeBytes, value.size_bytes].find((size) => typeof size === "number");
  return {
    __redacted: "resource-reference",
    hasSha256: [value.sha256, value.hash].some(isString),
    hasResourceUri: [value.resource_uri, value.resourceUri].some(isString),
    ...(mimeType !== undefined && { mimeFamily: mimeFamily(mimeType) }),
    ...(sizeBytes !== undefined && { sizeBytes }),
  };
}

function mimeFamily(mimeType: string): string {
  const family = mimeType.split("/", 1)[0];
  return family ? `${family}/*` : "[redacted:mime]";
}

function marker(kind: SensitiveKind | "stack" | "error-message", value: string): string {
  return `[redacted:${kind} chars=${value.length} bytes=${Buffer.byteLength(value)}]`;
}

function isPlainFact(value: unknown): value is undefined | null | number | boolean {
  return value === undefined || value === null || typeof value === "number" || typeof value === "boolean";
}

function isString(value: unknown): value is string {
  return typeof value === "string";
}

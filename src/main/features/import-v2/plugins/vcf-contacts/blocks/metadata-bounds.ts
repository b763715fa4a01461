/*
 * Keeps metadata small by cutting long texts and replacing embedded files with a note of their
 * length. Each function returns new values and leaves the parsed contact as it was.
 */
import type { VcfDiagnostic, VcfUnknownProperty } from "../parser/vcf-records.ts";

export const MAX_METADATA_UNKNOWN_VALUE_LENGTH = 2_000;
const MAX_METADATA_RAW_LINE_LENGTH = 1_000;

/** Their values may be whole files. */
const BINARY_HEAVY_PROPERTY_NAMES: ReadonlySet<string> = new Set(["PHOTO", "LOGO", "SOUND", "KEY"]);

/**
 * The limit is for the kept text, and the note comes on top: with a limit of 1000, a text of 1005
 * keeps 1000 and ends in "...[truncated 5 chars]".
 */
export function truncateForMetadata(text: string, limit: number): string {
  if (text.length <= limit) return text;
  return `${text.slice(0, limit)}...[truncated ${text.length - limit} chars]`;
}

export function sanitizeUnknownProperties(properties: readonly VcfUnknownProperty[]): VcfUnknownProperty[] {
  return properties.map((property) => ({
    ...property,
    valueRaw: sanitizePropertyValue(property.nameCanonical, property.valueRaw),
    valueDecoded: sanitizePropertyValue(property.nameCanonical, property.valueDecoded),
  }));
}

export function sanitizeDiagnostics(diagnostics: readonly VcfDiagnostic[]): VcfDiagnostic[] {
  return diagnostics.map((diagnostic) => ({
    ...diagnostic,
    ...(diagnostic.rawLine !== undefined && { rawLine: sanitizeRawLine(diagnostic.rawLine) }),
  }));
}

/** Links stay whole; a sound or a picture of its own does not. */
export function sanitizeMedia(values: readonly string[]): string[] {
  // Exactly 2000 characters still stay.
  return values.map((value) => (value.length > MAX_METADATA_UNKNOWN_VALUE_LENGTH ? redact(value) : value));
}

export function sanitizeRawLine(line: string): string {
  const colon = line.indexOf(":");
  // Without a colon there is no name to go by, so the line is only cut.
  if (colon < 0) return truncateForMetadata(line, MAX_METADATA_RAW_LINE_LENGTH);
  const head = line.slice(0, colon);
  const value = line.slice(colon + 1);
  const bounded = BINARY_HEAVY_PROPERTY_NAMES.has(extractPropertyName(head))
    ? redact(value)
    : truncateForMetadata(value, MAX_METADATA_RAW_LINE_LENGTH);
  return `${head}:${bounded}`;
}

function sanitizePropertyValue(name: string, value: string): string {
  if (BINARY_HEAVY_PROPERTY_NAMES.has(name.toUpperCase())) return redact(value);
  return truncateForMetadata(value, MAX_METADATA_UNKNOWN_VALUE_LENGTH);
}

function extractPropertyName(head: string): string {
  // "item1.PHOTO;TYPE=JPEG" gives "PHOTO". The parameters must go before the group, since a dot
  // within one would otherwise be taken for the end of the group.
  return head.replace(/;.*$/s, "").replace(/^.*\./s, "").trim().toUpperCase();
}

function redact(value: string): string {
  return `[redacted binary payload: ${value.length} chars]`;
}

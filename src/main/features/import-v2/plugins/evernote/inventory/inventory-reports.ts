/*
 * Builds the three kinds of report that an inventory scan can end with: counted, unavailable or
 * failed. All of them share the same head, which carries the version, the time and the plugin, and
 * the same privacy section. Only the counted one adds up figures over files; the other two have an
 * empty list of counts and describe the source by its input type alone.
 */
import type { EnexInventoryCounts } from "./scan-enex-inventory-file.ts";
import { SOURCE_INVENTORY_SCHEMA_VERSION, type SourceInventoryReport } from "./source-inventory-report.ts";

/**
 * What a scan knows about itself whether it succeeds or not, so the counted and the failed report
 * both take it.
 */
interface ReportFrame {
  readonly inputType: string;
  readonly elapsedMs: number;
  readonly maxBytesRead: number;
}

/**
 * Brings its own time and names, because no scan ran that could supply a duration or a limit.
 */
interface UnavailableScan {
  readonly generatedAt: string;
  readonly datasourceName: string;
  readonly pluginId: string;
  readonly inputType: string;
  readonly reason: string;
}

/**
 * The first entry does double duty: it is the field to sum and the end of the category id. So
 * "resources" yields "evernote.resources", while people read "Attachments". Renaming it changes
 * both.
 */
const CATEGORIES = [
  ["notes", "Notes", "Evernote notes", "en-export.note"],
  ["tags", "Tags", "Evernote tags", "en-export.note.tag"],
  ["resources", "Attachments", "Evernote resources", "en-export.note.resource"],
] as const;

const TRUNCATED = {
  code: "SOURCE_INVENTORY_SCAN_TRUNCATED",
  severity: "warning",
  message: "Source inventory scan reached its configured byte limit.",
} as const;

const FAILED = {
  code: "SOURCE_INVENTORY_SCAN_FAILED",
  severity: "error",
  message: "Source inventory scan failed before import.",
} as const;

export function buildInventoryReport(
  files: readonly EnexInventoryCounts[],
  { inputType, elapsedMs, maxBytesRead }: ReportFrame,
): SourceInventoryReport {
  // Adds one field over all files and gives 0 for none. Tags are distinct only within a file, so a
  // tag that two exports share counts twice.
  const sum = (field: "notes" | "tags" | "resources" | "totalBytes") =>
    files.reduce((total, file) => total + file[field], 0);
  // One file that was cut off is enough to make the whole report partial, because every sum may
  // then be too low. That is why the summary gives no numbers in this case and the confidence
  // drops to low.
  const truncated = files.some((file) => file.truncated);
  const notes = sum("notes");
  const tags = sum("tags");
  const resources = sum("resources");
  const fileCount = files.length;
  return {
    ...describeScan(elapsedMs),
    status: truncated ? "partial" : "complete",
    summary: truncated
      ? "Kestrune inspected part of this Evernote source before import."
      : `Kestrune sees ${notes} notes, ${tags} tags, and ${resources} attachments before import.`,
    source: {
      inputType,
      label: fileCount === 1 ? "Selected Evernote export" : `${fileCount} selected Evernote exports`,
      labelKind: "datasource",
      identity: { fileCount, sizeBytes: sum("totalBytes") },
    },
    counts: CATEGORIES.map(([unit, label, nativeFeature, evidencePath]) => ({
      categoryId: `evernote.${unit}`,
      label,
      nativeFeature,
      count: sum(unit),
      unit,
      confidence: truncated ? "low" : "high",
      provenance: "raw_source_scan",
      evidencePath,
    })),
    warnings: truncated ? [TRUNCATED] : [],
    limits: { maxBytesRead, truncated, ...(truncated && { limitReason: "byte_limit" }) },
    privacy: sourceInventoryPrivacy(),
  };
}

export function buildUnavailableSourceInventoryReport({
  reason,
  inputType,
  ...scan
}: UnavailableScan): SourceInventoryReport {
  // The caller's fields are spread after the common head and replace its time and names. Duration
  // and byte limit are 0 because nothing was read.
  return {
    ...describeScan(0),
    ...scan,
    status: "unavailable",
    summary: reason,
    source: describeInput(inputType),
    counts: [],
    warnings: [{ code: "SOURCE_INVENTORY_SCAN_UNAVAILABLE", severity: "info", message: reason }],
    limits: { maxBytesRead: 0, truncated: false },
    privacy: sourceInventoryPrivacy(),
  };
}

export function buildFailedInventoryReport({
  inputType,
  elapsedMs,
  maxBytesRead,
}: ReportFrame): SourceInventoryReport {
  // The counts are empty and not zero, so a failure cannot be mistaken for a source without notes.
  // The limit is still reported as it was set.
  return {
    ...describeScan(elapsedMs),
    status: "failed",
    summary: "Source inventory scan failed; import can still continue.",
    source: describeInput(inputType),
    counts: [],
    warnings: [FAILED],
    limits: { maxBytesRead, truncated: false },
    privacy: sourceInventoryPrivacy(),
  };
}

/** Nothing of what the person has written leaves a scan. */
export function sourceInventoryPrivacy(): SourceInventoryReport["privacy"] {
  // The schema accepts only false for these three flags, so a report that sets one to true does
  // not pass its check.
  return {
    includesSourcePaths: false,
    includesTitles: false,
    includesContentPreviews: false,
    redactedFields: ["source.path", "source.name", "record.title", "content.preview"],
  };
}

/**
 * The time is that of building the report, which comes after the scan.
 */
const describeScan = (elapsedMs: number) => ({
  schemaVersion: SOURCE_INVENTORY_SCHEMA_VERSION,
  generatedAt: new Date().toISOString(),
  datasourceName: "evernote",
  pluginId: "evernote",
  elapsedMs,
  scanMode: "pre_import" as const,
});

/**
 * Has no identity, since neither the number of files nor their size is known here.
 */
const describeInput = (inputType: string): SourceInventoryReport["source"] => ({
  inputType,
  label: "Selected source",
  labelKind: "input_kind",
});

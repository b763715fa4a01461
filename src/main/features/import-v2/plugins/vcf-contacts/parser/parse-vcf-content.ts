import { normalizeLineEndings } from "../../../shared/normalize-line-endings.ts";
import { extractRecords } from "./extract-records.ts";
import { parseRecord } from "./parse-record.ts";
import { unfoldLines } from "./unfold-lines.ts";
import type { VcfParseResult, VcfWarning } from "./vcf-records.ts";

/** Reads the contacts of a vCard file. Whatever is wrong with it costs only itself. */
export function parseVcfContent(text: string): VcfParseResult {
  const unfolded = unfoldLines(normalizeLineEndings(text));
  const framed = extractRecords(unfolded.lines);
  const warnings: VcfWarning[] = [];
  const contacts = framed.records.map((record) => parseRecord(record, warnings));
  const diagnostics = [
    ...unfolded.diagnostics,
    ...framed.diagnostics,
    ...contacts.flatMap((contact) => contact.diagnostics),
  ];
  return { contacts, diagnostics, warnings, newlineStyle: detectNewlineStyle(text) };
}

function detectNewlineStyle(text: string): string {
  const found = new Set(text.match(/\r+\n?|\n/g)?.map(nameLineEnding));
  if (found.size > 1) return "mixed";
  const [only = "unknown"] = found;
  return only;
}

function nameLineEnding(ending: string): string {
  if (ending === "\n") return "lf";
  return ending.endsWith("\n") ? "crlf" : "cr";
}

import { malformedLine } from "./malformed-line.ts";
import type { VcfDiagnostic, VcfLogicalLine, VcfRecordFrame } from "./vcf-records.ts";

/** In version 2.1, the card of somebody's agent stands within their own. */
const IS_AGENT = /^(?:[^:;]*\.)?AGENT(?:;[^:]*)?:\s*$/i;

/** Cuts a file into its cards. What lies between them is left out. */
export function extractRecords(lines: readonly VcfLogicalLine[]): {
  records: VcfRecordFrame[];
  diagnostics: VcfDiagnostic[];
} {
  const records: VcfRecordFrame[] = [];
  const diagnostics: VcfDiagnostic[] = [];
  const holders: VcfLogicalLine[][] = [];
  let open: VcfLogicalLine[] | undefined;
  const close = (isCutOff = false) => {
    if (open) records.push({ recordIndex: records.length, contentLines: open, isCutOff });
    open = holders.pop();
  };
  for (const line of lines) {
    const text = line.value.trim();
    const frame = text.length <= "BEGIN:VCARD".length ? text.toUpperCase() : "";
    if (frame === "BEGIN:VCARD") {
      if (open && IS_AGENT.test(open.at(-1)?.value ?? "")) holders.push(open);
      else if (open) {
        diagnostics.push(malformedLine("BEGIN:VCARD encountered before previous record closed", line));
        while (open) close();
      }
      open = [];
    } else if (frame === "END:VCARD") {
      if (!open) diagnostics.push(malformedLine("END:VCARD encountered outside of a record", line));
      close();
    } else if (open) open.push(line);
    else if (text) {
      diagnostics.push(malformedLine("Ignoring non-empty content outside BEGIN/END VCARD frame", line));
    }
  }
  if (open) diagnostics.push(malformedLine("Record ended before END:VCARD; salvaging partial record"));
  while (open) close(true);
  return { records, diagnostics };
}

import type { VcfDiagnostic, VcfLogicalLine } from "./vcf-records.ts";

export function malformedLine(message: string, line?: VcfLogicalLine): VcfDiagnostic {
  return {
    code: "VCF_MALFORMED_LINE_RECOVERED",
    message,
    recoverable: true,
    ...(line && { lineNumber: line.lineNumber, rawLine: line.value }),
  };
}

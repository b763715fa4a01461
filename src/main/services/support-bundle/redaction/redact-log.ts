import { parseRecord } from "../../../libs/parse-record.ts";
import { redactDiagnosticObject, redactDiagnosticString } from "./redact-diagnostics.ts";

/** The lines of a log file as they may leave the computer. */
export function redactLog(log: string): string {
  return log.split("\n").map(redactLine).join("\n");
}

function redactLine(line: string): string {
  const record = parseRecord(line);
  return record ? JSON.stringify(redactDiagnosticObject(record)) : redactDiagnosticString(line);
}

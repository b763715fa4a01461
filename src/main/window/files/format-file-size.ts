/*
 * Turns a count of bytes into a text with two decimals and a unit, logging unusable input instead
 * of throwing.
 */
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

const UNITS = ["B", "KB", "MB", "GB", "TB"];

const logger = OTelLoggerFactory.getLogger("kestrune.interface.file-size");

/** For example "1.50 KB". What is no size gives "0 B". */
export function formatFileSize(size: number): string {
  const fault = findFault(size);
  if (fault) {
    logger.error(fault, { size });
    return "0 B";
  }
  let value = size;
  let unit = 0;
  // 1048576 is divided twice and gives "1.00 MB". The bound on `unit` keeps still larger sizes in
  // TB.
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  return `${value.toFixed(2)} ${UNITS[unit]}`;
}

function findFault(size: number): string | undefined {
  if (typeof size !== "number" || Number.isNaN(size)) return "Size is not a number";
  if (size < 0) return "Size is negative";
  return Number.isFinite(size) ? undefined : "Size is not a finite number";
}

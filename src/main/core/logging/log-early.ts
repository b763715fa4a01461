import type { LogAttributes } from "./named-logger.ts";
import { OTelLoggerFactory } from "./otel-logger-factory.ts";

/** What the entry reports before the logger factory has its settings. */
export function logEarly(level: "info" | "warn" | "error", message: string, fields?: LogAttributes): void {
  OTelLoggerFactory.getLogger("kestrune.startup")[level](message, fields);
}

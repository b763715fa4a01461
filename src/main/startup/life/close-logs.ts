import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { withinTime } from "../../core/workers/within-time.ts";

const TIMEOUT_MS = 2_000;

/** Brings the last lines to disk. Never fails: a full disk must not keep the application from ending. */
export async function closeLogs(): Promise<void> {
  try {
    await withinTime(
      TIMEOUT_MS,
      "The log files did not close in time",
      OTelLoggerFactory.getInstance().cleanup(),
    );
  } catch (error) {
    console.error("The last log lines may be lost:", error);
  }
}

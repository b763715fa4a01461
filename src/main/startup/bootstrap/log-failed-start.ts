import { join } from "node:path";
import { logEarly } from "../../core/logging/log-early.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { closeLogs } from "../life/close-logs.ts";

/** Keeps in the log files why the application ends before anybody else has opened them. Never fails. */
export async function logFailedStart(userDataFolder: string, error: unknown): Promise<void> {
  try {
    const logsDirectory = join(userDataFolder, "config", "logs");
    OTelLoggerFactory.initialize({ logsDirectory, console: { enabled: false } });
    logEarly("error", "The application could not start", { error });
    if (error instanceof Error && error.cause) logEarly("error", "The reason for it", { error: error.cause });
    await closeLogs();
  } catch (cause) {
    console.error("The reason could not be written to the log:", cause);
  }
}

/*
 * Reads the stored validation entries back as a report: a limited sample of each severity, and
 * counts taken separately over all entries. Errors and fatal errors share one list and one count,
 * while warnings have their own.
 */
import type { ValidationEntry } from "../../framework/import-artifacts.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";

/** How many faults of each kind the report of an import names. */
export const VALIDATION_ERROR_SAMPLE_LIMIT = 100;

export interface ValidationReport {
  readonly errors: readonly {
    readonly noteTitle: string;
    readonly error: string;
    readonly severity: "error" | "fatal";
  }[];
  readonly warnings: readonly {
    readonly noteTitle: string;
    readonly issue: string;
    readonly severity: "warning";
  }[];
  /**
   * Counts errors and fatal errors together, and may be larger than the length of `errors`.
   */
  readonly errorCount: number;
  readonly warningCount: number;
}

/** Of all that was found wrong some examples, with the true numbers. */
export async function readValidationReport(tempDb: PluginContext["tempDb"]): Promise<ValidationReport> {
  const sample = (severity: ValidationEntry["severity"]) =>
    tempDb.getValidationEntriesSample(severity, VALIDATION_ERROR_SAMPLE_LIMIT);
  // Both kinds are asked for up to the limit and cut together below. With 70 errors and 50 fatal
  // ones, the list holds 70 and 30, and `errorCount` is 120.
  const errors = [...(await sample("error")), ...(await sample("fatal"))];
  // The results keep the order of the severities, which the names on the left rely on.
  const [errorCount, fatalCount, warningCount] = await Promise.all(
    (["error", "fatal", "warning"] as const).map((severity) => tempDb.countValidationEntries(severity)),
  );
  return {
    errors: errors
      .slice(0, VALIDATION_ERROR_SAMPLE_LIMIT)
      .map(({ noteTitle, message, severity }) => ({
        noteTitle,
        error: message,
        severity: severity === "fatal" ? "fatal" : "error",
      })),
    warnings: (await sample("warning")).map(({ noteTitle, message: issue }) => ({
      noteTitle,
      issue,
      severity: "warning",
    })),
    errorCount: errorCount! + fatalCount!,
    warningCount: warningCount!,
  };
}

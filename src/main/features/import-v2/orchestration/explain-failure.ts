import type { ImportFailed } from "../../../../../shared/imports/import-events.ts";
import type { WorkerExecutionError } from "./worker-execution-error.ts";

/** For failures whose own words tell the user nothing. The log has these. */
const EXPLANATIONS = new Map([
  ["EISDIR", "There is a folder where the import expects a file."],
  ["ENOTDIR", "There is a file where the import expects a folder."],
  ["ENOSPC", "The disk is full."],
]);

export function explainFailure({ code, message, lastStage }: WorkerExecutionError): ImportFailed["error"] {
  // The stage after the transformation needs nothing but blocks.
  const isEmpty = code === "DependencyValidationError" && lastStage === "transformation";
  const explanation = isEmpty ? "The source holds nothing to import." : EXPLANATIONS.get(code ?? "");
  return { message: explanation ?? message, ...(code && { code }) };
}

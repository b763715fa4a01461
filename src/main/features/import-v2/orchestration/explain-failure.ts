import { basename } from "node:path";
import type { ImportFailed } from "../../../../../shared/imports/import-events.ts";
import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import { sourcePathsOf } from "./import-source.ts";
import type { WorkerExecutionError } from "./worker-execution-error.ts";

/** For failures whose own words tell the user nothing. The log has these. */
const EXPLANATIONS = new Map([
  ["EISDIR", "There is a folder where the import expects a file."],
  ["ENOTDIR", "There is a file where the import expects a folder."],
  ["ENOSPC", "The disk is full."],
]);

export function explainFailure(
  { code, message, lastStage }: WorkerExecutionError,
  source: ImportSource,
): ImportFailed["error"] {
  // The stage after the transformation needs nothing but blocks.
  const isEmpty = code === "DependencyValidationError" && lastStage === "transformation";
  const explanation = isEmpty ? explainEmptiness(source) : EXPLANATIONS.get(code ?? "");
  return { message: explanation ?? message, ...(code && { code }) };
}

function explainEmptiness(source: ImportSource): string {
  const [path] = sourcePathsOf(source);
  if (path === undefined) return "The source holds nothing to import.";
  const advice = "Please check that you have chosen the right one, or have it exported again.";
  return `"${basename(path)}" holds nothing to import. ${advice}`;
}

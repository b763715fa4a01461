/*
 * Decides what the trace of a preview may keep. Input and output are cut down to named members,
 * and a shorter summary is made of a tool's result. Previews report failure in their output
 * instead of throwing, so a separate function turns such an output into an error for the trace.
 */
import { isRecord, type PlainRecord, recordOf } from "../../../../shared/values.ts";
import { redactLocalPaths } from "./redact-local-paths.ts";
import type { DomainError, RendererActionTraceConfig } from "./renderer-action-trace-config.ts";

/** Of previews, the record holds which blocks they were for and how it went: people are told that nothing of them is saved. */
export const BLOCK_PREVIEW_TRACE: RendererActionTraceConfig = {
  displayName: "Block AI metadata preview",
  model: "embedded-gguf-utility",
  sanitizeInput,
  sanitizeOutput,
  summarizeToolResult: summarize,
  domainError: findDomainError,
};

/**
 * What is not listed here is left out of the record, so a new member of the output stays
 * unrecorded until it is added.
 */
const RECORDED_MEMBERS = ["ok", "target", "diagnostics", "error", "warnings"];

function sanitizeInput(input: unknown): PlainRecord {
  if (!isRecord(input)) return {};
  const { database } = input;
  const blockIds: readonly unknown[] = Array.isArray(input.blockIds) ? input.blockIds : [];
  // The count is taken before the filter: of ["a", 7, null] the record keeps "a" and 7, with a
  // count of 3.
  return {
    ...(typeof database === "string" && { database }),
    blockIds: blockIds.filter((id) => typeof id === "string" || typeof id === "number"),
    blockCount: blockIds.length,
  };
}

function sanitizeOutput(output: unknown): unknown {
  if (!isRecord(output)) return output;
  const { error } = output;
  // Members that the output lacks stay absent instead of appearing as undefined.
  const recorded = Object.fromEntries(
    RECORDED_MEMBERS.filter((name) => name in output).map((name) => [name, output[name]]),
  );
  if (!isRecord(error) || typeof error.message !== "string") return recorded;
  // Works on copies, as the output itself still goes to the page. Only the message is rewritten;
  // the other members of the error stay.
  return { ...recorded, error: { ...error, message: redactLocalPaths(error.message) } };
}

function summarize(output: unknown): unknown {
  // Without a boolean `ok` the output has no known shape to sum up, so it is only cut down.
  if (!isPreviewResult(output)) return sanitizeOutput(output);
  const { ok, target, error } = output;
  const warnings = Array.isArray(output.warnings) ? output.warnings : [];
  const { model, compatibility, taskKind, timings } = recordOf(output.diagnostics);
  return {
    ok,
    target,
    ...(!ok && { error }),
    warnings,
    diagnostics: {
      model,
      compatibilityState: recordOf(compatibility).state ?? null,
      taskKind: taskKind ?? null,
      timingMs: recordOf(timings).totalMs ?? null,
      warningCount: warnings.length,
    },
  };
}

/**
 * Undefined means that there is no failure to report: the preview succeeded, or the output is no
 * preview result.
 */
function findDomainError(output: unknown): DomainError | undefined {
  if (!isPreviewResult(output) || output.ok) return undefined;
  const { message, code } = recordOf(output.error);
  return {
    message: typeof message === "string" ? message : "Block AI metadata preview failed",
    ...(typeof code === "string" && { code }),
  };
}

function isPreviewResult(output: unknown): output is PlainRecord & { readonly ok: boolean } {
  return isRecord(output) && typeof output.ok === "boolean";
}

import type { LocalUtilityResult } from "../local-utility-result.ts";

/** How an answer came about, without the model's path, its chat template and the raw values of its file. */
export function buildPreviewDiagnostics(result: LocalUtilityResult): Record<string, unknown> {
  const { requestId, taskKind, priority, model, compatibility, timings, warnings } = result;
  return { requestId, taskKind, priority, model: model && describe(model), compatibility, timings, warnings };
}

function describe(model: NonNullable<LocalUtilityResult["model"]>) {
  const { architecture, modelName, tokenizerModel, contextLength, fileType, quantization, warnings } = model;
  return { architecture, modelName, tokenizerModel, contextLength, fileType, quantization, warnings };
}

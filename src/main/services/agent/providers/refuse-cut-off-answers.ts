import { deriveModel } from "../../local-models/derive-model.ts";
import type { ModelStreamPart, ProviderModel } from "../../local-models/language-model.ts";
import { AnswerCutOffError } from "./answer-cut-off-error.ts";

/** The same model, whose answers fail where their stream ends early, however cleanly. */
export function refuseCutOffAnswers(model: ProviderModel): ProviderModel {
  return deriveModel(model, {
    doGenerate: (options) => model.doGenerate(options),
    async doStream(options) {
      const result = await model.doStream(options);
      return { ...result, stream: result.stream.pipeThrough(reportCutOff()) };
    },
  });
}

function reportCutOff(): TransformStream<ModelStreamPart, ModelStreamPart> {
  return new TransformStream({
    transform(part, controller) {
      if (part.type === "finish" && part.finishReason.unified === "interrupted") {
        controller.enqueue({ type: "error", error: new AnswerCutOffError() });
        controller.enqueue({ ...part, finishReason: { ...part.finishReason, unified: "error" } });
      } else if (part.type === "error" && isMissingFinish(part.error)) {
        controller.enqueue({ type: "error", error: new AnswerCutOffError() });
      } else {
        controller.enqueue(part);
      }
    },
  });
}

// The client of local servers finds out by itself, and has no name for it.
function isMissingFinish(error: unknown): boolean {
  return error instanceof Error && error.message === "Response stream ended without a finish reason.";
}

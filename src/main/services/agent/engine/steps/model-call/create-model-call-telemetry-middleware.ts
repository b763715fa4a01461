import type { LanguageModelMiddleware } from "ai";
import type { ModelStreamPart, ProviderModel } from "../../../../local-models/language-model.ts";
import type { KestruneBusIntegration } from "../../../events/kestrune-bus-integration.ts";
import type { ModelCall } from "../../../events/run-moments.ts";

export interface ModelCallTelemetry {
  readonly integration: Pick<KestruneBusIntegration, "publishModelCall">;
  readonly getStepNumber: () => number;
}

type Finish = Extract<ModelStreamPart, { type: "finish" }>;
type Outcome = Partial<Pick<ModelCall, "finishReason" | "usage" | "providerMetadata">>;

/** Tells of every request to a provider once, also of those that the library repeats. */
export function createModelCallTelemetryMiddleware(telemetry: ModelCallTelemetry): LanguageModelMiddleware {
  const start = ({ modelId: model, provider }: Pick<ProviderModel, "modelId" | "provider">) => {
    const startedAt = Date.now();
    return (outcome: Outcome) => {
      const durationMs = Math.max(Date.now() - startedAt, 0);
      const stepNumber = telemetry.getStepNumber();
      telemetry.integration.publishModelCall({ stepNumber, model, provider, durationMs, ...outcome });
    };
  };
  return {
    specificationVersion: "v3",
    async wrapGenerate({ doGenerate, model }) {
      const publish = start(model);
      try {
        const result = await doGenerate();
        publish(describeFinish(result));
        return result;
      } catch (error) {
        publish({ finishReason: "error" });
        throw error;
      }
    },
    async wrapStream({ doStream, model }) {
      const publish = start(model);
      const result = await doStream();
      return { ...result, stream: result.stream.pipeThrough(watchEnd(publish)) };
    },
  };
}

function watchEnd(publish: (outcome: Outcome) => void): TransformStream<ModelStreamPart, ModelStreamPart> {
  let isPublished = false;
  const publishOnce = (outcome: Outcome) => {
    if (!isPublished) publish(outcome);
    isPublished = true;
  };
  return new TransformStream({
    transform(part, controller) {
      if (part.type === "finish") publishOnce(describeFinish(part));
      if (part.type === "error") publishOnce({ finishReason: "error" });
      controller.enqueue(part);
    },
    flush: () => publishOnce({}),
  });
}

function describeFinish({
  finishReason,
  usage,
  providerMetadata,
}: Pick<Finish, "finishReason" | "usage" | "providerMetadata">): Outcome {
  const { total: inputTokens = 0 } = usage.inputTokens;
  const { total: outputTokens = 0 } = usage.outputTokens;
  return {
    finishReason: finishReason.unified,
    usage: { inputTokens, outputTokens, totalTokens: inputTokens + outputTokens },
    providerMetadata,
  };
}

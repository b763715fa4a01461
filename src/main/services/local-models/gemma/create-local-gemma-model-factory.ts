import type { ModelFactory } from "../language-model.ts";
import { isGemmaModelId } from "../validate-gemma-model-path.ts";
import { LocalGemmaLanguageModel } from "./local-gemma-language-model.ts";
import { LocalGemmaRuntime, type LocalGemmaRuntimeOptions } from "./local-gemma-runtime.ts";

/** The models that it gives share one file. A request for another size never loads a file that wasn't chosen for it. */
export function createLocalGemmaModelFactory(
  config: LocalGemmaRuntimeOptions & { readonly modelId: string },
): ModelFactory {
  const runtime = new LocalGemmaRuntime(config);
  return (modelId) => {
    if (!isGemmaModelId(modelId)) throw new Error(`Unsupported local Gemma model: ${modelId}`);
    if (modelId !== config.modelId) {
      throw new Error(
        `Local Gemma model ${modelId} is not configured for the selected GGUF path (${config.modelId})`,
      );
    }
    return new LocalGemmaLanguageModel(modelId, runtime);
  };
}

import { deriveModel } from "../../local-models/derive-model.ts";
import type { ModelCallOptions, ProviderModel } from "../../local-models/language-model.ts";

/** These keep every conversation for weeks unless they are told not to. */
const KEEPING_PROVIDERS: ReadonlySet<string> = new Set(["openai", "xai"]);

/** The same model, which asks its provider to forget each conversation, unless the caller wants it otherwise. */
export function askToKeepNothing(model: ProviderModel, providerType: string): ProviderModel {
  if (!KEEPING_PROVIDERS.has(providerType)) return model;
  const discreet = (options: ModelCallOptions): ModelCallOptions => ({
    ...options,
    providerOptions: {
      ...options.providerOptions,
      [providerType]: { store: false, ...options.providerOptions?.[providerType] },
    },
  });
  return deriveModel(model, {
    doGenerate: (options) => model.doGenerate(discreet(options)),
    doStream: (options) => model.doStream(discreet(options)),
  });
}

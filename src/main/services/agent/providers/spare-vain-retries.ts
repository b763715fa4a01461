import { deriveModel } from "../../local-models/derive-model.ts";
import type { ProviderModel } from "../../local-models/language-model.ts";
import { cloneWithOverrides } from "../errors/clone-with-overrides.ts";
import { readFailure } from "../errors/failure.ts";
import { canSucceedLater } from "../errors/model-call-error.ts";

/**
 * The same model, which isn't asked again and again where only its user can help. An account without credit answers with the
 * status of one that is busy.
 */
export function spareVainRetries(model: ProviderModel, providerType: string): ProviderModel {
  const fail = (error: unknown): never => {
    const isVain = readFailure(error).isRetryable === true && !canSucceedLater(error, providerType);
    throw isVain ? cloneWithOverrides(error, { isRetryable: false }) : error;
  };
  return deriveModel(model, {
    doGenerate: async (options) => model.doGenerate(options).then(undefined, fail),
    doStream: async (options) => model.doStream(options).then(undefined, fail),
  });
}

import { deriveModel } from "../../local-models/derive-model.ts";
import type { ProviderModel } from "../../local-models/language-model.ts";

/** The same model, which tells each time that it is sent something. */
export const tellOfRequests = (model: ProviderModel, tell: () => void): ProviderModel =>
  deriveModel(model, {
    doGenerate(options) {
      tell();
      return model.doGenerate(options);
    },
    doStream(options) {
      tell();
      return model.doStream(options);
    },
  });

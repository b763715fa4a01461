import type { ProviderManager } from "../providers/provider-manager.ts";
import type { TextModel } from "../usage/write-text.ts";
import { type NamedModel, requireNamedModel } from "./prepare-run-model.ts";
import { resolveModelContextInfo, splitQualifiedModelId } from "./resolve-run-model.ts";

/** Has the model ready to write a single text. Throws where it can't be asked, and says what would help. */
export async function openTextModel(
  providers: ProviderManager,
  named: NamedModel,
  signal?: AbortSignal,
): Promise<TextModel> {
  const { handle, info } = await findTextModel(providers, named);
  return { handle, info: await providers.measureModel(info, signal) };
}

/** The same without loading it, for whoever only wants to know which one it is. */
export async function findTextModel(providers: ProviderManager, named: NamedModel): Promise<TextModel> {
  await requireNamedModel(providers, named);
  const { providerId, modelId } =
    named.providerId === undefined ? splitQualifiedModelId(named.modelId, providers) : named;
  const handle = providers.getProvider(modelId, providerId ? { providerId } : {});
  const { modelInfo: info } = resolveModelContextInfo(providers, handle.modelId, providerId);
  if (!info) throw new Error(`Model ${modelId} is not configured`);
  return { handle, info };
}

import { type CatalogModel, catalogKey } from "../../../../shared/models/catalog-model.ts";
import { OLLAMA_CLOUD } from "../../../../shared/models/model-info.ts";
import { getStaticModelInfo } from "../../../../shared/models/static-models.ts";

/** Whether only an assistant of another maker, a program on this computer, can use it. */
export const isOutsideModel = ({ runtime }: Pick<CatalogModel, "runtime">): boolean =>
  runtime.startsWith("external-");

/** For models of assistants outside, the assistant. */
export const providerOf = ({ executionTargetId }: Pick<CatalogModel, "executionTargetId">): string =>
  executionTargetId.split(":", 1)[0]!;

/** Whether it is asked with a key of the user's, who pays for each token. Ollama's cloud has subscriptions. */
export const isPaidByToken = ({
  runtime,
  executionTargetId,
}: Pick<CatalogModel, "runtime" | "executionTargetId">): boolean =>
  runtime === "internal-cloud" && providerOf({ executionTargetId }) !== OLLAMA_CLOUD;

/** The same, told by its key in the catalogue. */
export const isOutsideKey = (key: string | null | undefined): boolean =>
  key?.startsWith("external-") === true;

const OUTSIDE = "external";

/** "openai/gpt-5.5" or "external:codex:gpt-5.5", as conversations and agents name their model. */
export function toModelId(
  model: Pick<CatalogModel, "runtime" | "executionTargetId" | "providerModelId">,
): string {
  const { executionTargetId, providerModelId } = model;
  return isOutsideModel(model)
    ? [OUTSIDE, executionTargetId, providerModelId].join(":")
    : executionTargetId.replace(":", "/");
}

export interface OutsideModel {
  /** Which assistant on this computer. */
  readonly instanceId: string;
  readonly model?: string;
}

/** Nothing for models that are reached without another assistant. */
export function readOutsideModel(modelId: string | undefined): OutsideModel | undefined {
  const [kind, instanceId, ...model] = modelId?.split(":") ?? [];
  if (kind !== OUTSIDE || !instanceId) return undefined;
  return { instanceId, ...(model.length > 0 && { model: model.join(":") }) };
}

/** A model without its provider is none of another assistant. */
export const findModel = <Model extends CatalogModel>(
  models: readonly Model[],
  modelId: string,
): Model | undefined =>
  models.find(
    (model) => toModelId(model) === modelId || (!isOutsideModel(model) && model.providerModelId === modelId),
  );

/** By its key in the catalogue, or the one that it had while its service didn't list it and somebody had added it. */
export const findModelByKey = <Model extends CatalogModel>(
  models: readonly Model[],
  key: string | undefined,
): Model | undefined =>
  models.find((model) => model.key === key || catalogKey(model.runtime, toModelId(model)) === key);

/** One that can't be reached and that nobody knows is called by its id. */
export function nameModel(models: readonly CatalogModel[], modelId: string): string {
  const { instanceId, model = instanceId } = readOutsideModel(modelId) ?? {};
  const id = model ?? modelId.slice(modelId.indexOf("/") + 1);
  return findModel(models, modelId)?.displayName ?? getStaticModelInfo(id)?.displayName ?? id;
}

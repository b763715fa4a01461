import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import { type CalledModel, OUTSIDE, PROVIDER_LABELS } from "../errors/model-call-error.ts";
import type { NamedModel } from "./prepare-run-model.ts";

/** Whose model is named. One that nobody knows can only be on a server of this computer. */
export function toCalledModel({ modelId, providerId }: NamedModel): CalledModel {
  const [, outsideId] = /^external:(?:[^:]+:)?(.+)$/s.exec(modelId) ?? [];
  if (outsideId) return { providerId: OUTSIDE, modelId: outsideId };
  const [, prefix = "", ownId = ""] = /^([^/]+)\/(.+)$/s.exec(modelId) ?? [];
  const isQualified = providerId ? prefix === providerId : Object.hasOwn(PROVIDER_LABELS, prefix);
  if (isQualified) return { providerId: prefix, modelId: ownId };
  return { modelId, providerId: providerId ?? getStaticModelInfo(modelId)?.provider ?? "local-server" };
}

/** Whether what the model gets stays on this computer. */
export const isModelHere = (modelId: string): boolean =>
  toCalledModel({ modelId }).providerId.startsWith("local-");

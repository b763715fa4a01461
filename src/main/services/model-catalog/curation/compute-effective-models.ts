import { type CatalogModel, catalogKey } from "../../../../../shared/models/catalog-model.ts";
import type {
  AvailableCatalogModel,
  CustomCatalogModel,
  ModelCatalogCuration,
} from "../../../../../shared/models/model-catalog-curation.ts";
import { mayBePicked, PROVIDER_TYPES } from "../../../../../shared/models/model-info.ts";
import { mergeByKey } from "../sources/build-entries.ts";

/**
 * All models of one user, and which of them are on. One that was added by hand gives way to its service's own entry once there is
 * one, which is on as long as either of them is: whoever had both in the menu has switched off only one too many.
 */
export function computeEffectiveModels(
  raw: readonly CatalogModel[],
  { userEnabled, userDisabled, customModels }: ModelCatalogCuration,
): AvailableCatalogModel[] {
  const enabled = new Set(userEnabled);
  const disabled = new Set(userDisabled);
  const targets = Map.groupBy(raw, ({ runtime }) => runtime);
  const custom = customModels.flatMap((model) => customEntry(model, targets.get(model.runtime)) ?? []);
  const added = new Set(custom.filter(({ key }) => !disabled.has(key)).map(whatItReaches));
  const entries = Map.groupBy(mergeByKey(raw, custom), whatItReaches);
  return [...entries].map(([reached, [model]]) => {
    const { key, recommended } = model!;
    const isOn = (recommended || enabled.has(key)) && !disabled.has(key);
    return { ...model!, enabled: isOn || added.has(reached) };
  });
}

/** All models of an agent program are reached through the same instance. */
const whatItReaches = ({ key, runtime, executionTargetId }: CatalogModel): string =>
  runtime.startsWith("external-") ? key : executionTargetId;

/** Undefined where nothing can reach the model: none of its runtime's models is available either. */
function customEntry(
  { runtime, providerModelId, displayName }: CustomCatalogModel,
  siblings: readonly CatalogModel[] = [],
): CatalogModel | undefined {
  const executionTargetId = findTarget(providerModelId, siblings);
  if (executionTargetId === undefined) return undefined;
  return {
    key: catalogKey(runtime, providerModelId),
    runtime,
    providerModelId,
    displayName: displayName || providerModelId,
    source: "custom",
    authenticated: true,
    recommended: false,
    executionTargetId,
  };
}

/**
 * A program's instance runs any model that it is told. Our own clients must be told the provider as well: the one that the
 * id begins with ("anthropic/claude-x"), or else that of the first sibling.
 */
function findTarget(modelId: string, siblings: readonly CatalogModel[]): string | undefined {
  const first = siblings[0];
  if (!first || first.runtime.startsWith("external-")) return first?.executionTargetId;
  const [, named, ownId] = /^([^/]+)\/(.+)$/.exec(modelId) ?? [];
  if (!PROVIDER_TYPES.some((type) => type === named)) {
    const provider = siblings.map(providerOf).find(mayBePicked);
    return provider && `${provider}:${modelId}`;
  }
  return siblings.some((sibling) => providerOf(sibling) === named) ? `${named}:${ownId}` : undefined;
}

function providerOf({ executionTargetId }: CatalogModel): string {
  return executionTargetId.slice(0, executionTargetId.indexOf(":"));
}

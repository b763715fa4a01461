import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { PRICE_UNIT } from "../../models/describe-model.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { Labelled } from "../../primitives/field.tsx";
import { Select } from "../../primitives/select.tsx";
import { hrefTo } from "../../routing/route.ts";

/** "openai/gpt-5.5", as agents name their model. */
const toModelId = ({ executionTargetId }: CatalogModel): string => executionTargetId.replace(":", "/");

const findModel = <Model extends CatalogModel>(
  models: readonly Model[],
  modelId: string,
): Model | undefined =>
  models.find((model) => isUsable(model) && [toModelId(model), model.providerModelId].includes(modelId));

/** One that can't be reached is known by its id alone. */
export const nameModel = (models: readonly CatalogModel[], modelId: string): string =>
  findModel(models, modelId)?.displayName ?? modelId.slice(modelId.indexOf("/") + 1);

/** Agent programs bring models that only they can use. */
const isUsable = ({ runtime }: CatalogModel): boolean => runtime.startsWith("internal-");

export const listUsableModels = (models: readonly AvailableCatalogModel[]): AvailableCatalogModel[] =>
  models.filter((model) => model.enabled && isUsable(model));

/** Stands for no model of its own: the values of a select must not be empty. */
const INHERITED = "inherited";

interface ModelChoiceProps {
  readonly value: string | null;
  /** Whose model it has without one of its own. */
  readonly heir: string | undefined;
  readonly onChange: (modelId: string | null) => void;
}

export function ModelChoice({ value, heir, onChange }: ModelChoiceProps) {
  const { data: catalog } = useModelCatalog();
  const models = catalog?.models ?? [];
  const current = value === null ? undefined : findModel(models, value);
  const offered = modelMenuOptions(
    models.filter((model) => isUsable(model) && (model.enabled || model === current)),
  );
  const options = [
    ...(heir ? [{ value: INHERITED, label: `The same as ${heir}` }] : []),
    ...offered.flatMap(({ place, options }) =>
      options.map(({ label, hint, model }) => ({
        ...{ value: toModelId(model), label },
        hint: [place.name, hint].filter(Boolean).join(" · "),
      })),
    ),
    ...(value !== null && !current
      ? [{ value, label: nameModel([], value), hint: "Can’t be reached now" }]
      : []),
  ];
  const isOut = catalog !== undefined && value !== null && !current;
  return (
    <Labelled
      label="Model"
      hint={
        isOut ? (
          <>
            This model can’t be reached now. Until it can, another one answers, if there is one.{" "}
            <a
              href={hrefTo("/settings/models", { back: window.location.hash })}
              className="text-text-link underline underline-offset-2"
            >
              Set up models
            </a>
          </>
        ) : (
          `Prices are for ${PRICE_UNIT}.`
        )
      }
    >
      {({ id }) => (
        <Select
          id={id}
          className="w-full"
          placeholder="Choose a model"
          value={(current ? toModelId(current) : value) ?? (heir ? INHERITED : "")}
          options={options}
          onChange={(chosen) => onChange(chosen === INHERITED ? null : chosen)}
        />
      )}
    </Labelled>
  );
}

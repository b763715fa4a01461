/*
 * Offers the models an agent can use and reports the choice as a model id, or as null for the
 * model of its heir. The options come from the catalog, without outside models and without those
 * switched off. A chosen model stays visible even if it is switched off or has gone from the
 * catalog, so that opening the form doesn't hide or change what was set.
 */
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { PRICE_UNIT } from "../../models/describe-model.ts";
import { findModel, isOutsideModel, nameModel, toModelId } from "../../models/model-id.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { Labelled } from "../../primitives/field.tsx";
import { Select } from "../../primitives/select.tsx";
import { hrefTo } from "../../routing/route.ts";

/** Assistants outside bring models that only they can use. */
export const listUsableModels = (models: readonly AvailableCatalogModel[]): AvailableCatalogModel[] =>
  models.filter((model) => model.enabled && !isOutsideModel(model));

/** Stands for no model of its own: the values of a select must not be empty. */
const INHERITED = "inherited";

interface ModelChoiceProps {
  readonly value: string | null;
  /** Whose model it has without one of its own. */
  readonly heir: string | undefined;
  /** Whether nobody has chosen it, so that others can answer. */
  readonly mayGiveWay?: boolean;
  readonly onChange: (modelId: string | null) => void;
}

export function ModelChoice({ value, heir, mayGiveWay = false, onChange }: ModelChoiceProps) {
  const { data: catalog } = useModelCatalog();
  const models = catalog?.models ?? [];
  // Undefined both without a model and for one that isn't found, so the checks below look at the
  // value as well. If found, its id is made by toModelId, as those of the options are, so that the
  // select can match them.
  const current = value === null ? undefined : findModel(models, value);
  // A model that is switched off is left out unless it is the one in use.
  const offered = modelMenuOptions(
    models.filter((model) => !isOutsideModel(model) && (model.enabled || model === current)),
  );
  // The heir comes first, then the models by place. A value that the catalog doesn't have gets an
  // entry of its own at the end, as the select would otherwise have no option for it. With an heir
  // and a value of null, "The same as …" is selected and no such entry is added.
  const options = [
    ...(heir ? [{ value: INHERITED, label: `The same as ${heir}` }] : []),
    ...offered.flatMap(({ place, options }) =>
      options.map(({ label, hint, model }) => ({
        value: toModelId(model),
        label,
        hint: [place.name, hint].filter(Boolean).join(" · "),
      })),
    ),
    ...(value !== null && !current
      ? [{ value, label: nameModel([], value), hint: "Can’t be reached now" }]
      : []),
  ];
  // While the catalog loads nothing can be found, so the warning waits for it.
  const isOut = catalog !== undefined && value !== null && !current;
  return (
    <Labelled
      label="Model"
      hint={
        isOut ? (
          <>
            This model can’t be reached now. Until it can,{" "}
            {mayGiveWay ? "another one answers, if there is one" : "nobody answers"}.{" "}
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

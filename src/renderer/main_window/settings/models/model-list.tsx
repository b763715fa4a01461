/*
 * Lists the models of the catalog by the place that offers them, each with a switch that decides
 * whether menus offer it. The search narrows the models before they are grouped, so a place
 * without a match drops out. Within a place, old models that are switched off stay hidden until
 * they are asked for or searched. Changes go through the catalog object that the list hands down,
 * and what fails outside the switches is told in a notification or in place.
 */
import { type QueryClient, useQueryClient } from "@tanstack/react-query";
import { Plus, RotateCw, Trash2 } from "lucide-react";
import { useState } from "react";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { countOf } from "../../formats/numbers.ts";
import { PRICE_UNIT } from "../../models/describe-model.ts";
import { isPaidByToken } from "../../models/model-id.ts";
import { type ModelMenuGroup, modelMenuOptions } from "../../models/model-menu-options.ts";
import { type ModelCatalogAccess, useModelCatalog } from "../../models/use-model-catalog.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { SearchField } from "../../primitives/search-field.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Switch } from "../../primitives/switch.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { Problem } from "../../problems/problem.tsx";
import { SettingGroup } from "../setting-list.tsx";
import { unlockSecrets } from "../tokens/unlock-secrets.ts";
import { AddModelDialog } from "./add-model-dialog.tsx";
import { LOCAL_SERVER_KEY } from "./local-server.tsx";

/**
 * Compared with “greater than”, so 12 models show no search field and 13 do.
 */
const SEARCHED_FROM = 12;

/** Every model that can be had, and which of them menus offer. */
export function ModelList() {
  const queries = useQueryClient();
  const catalog = useModelCatalog();
  const { data, error, refetch } = catalog;
  // Kept as typed; the blanks around it are cut only for the comparison.
  const [search, setSearch] = useState("");
  const [isAdding, setAdding] = useState(false);
  // Empty while loading and after a failure too. That is why the text for an empty list also asks
  // whether there is data.
  const models = data?.models ?? [];
  // An empty search keeps all models, because every text includes the empty one. Upper and lower
  // case make no difference.
  const groups = modelMenuOptions(models.filter((model) => isNamed(model, search)));
  return (
    <SettingGroup
      title="Models to choose from"
      description={`Menus offer those that are switched on. Prices are for ${PRICE_UNIT}.`}
      actions={
        models.length > 0 && (
          <div className="flex shrink-0 gap-1">
            <IconButton
              icon={RotateCw}
              label="Look for new models"
              onClick={() => void lookAnew(catalog, queries)}
            />
            <Button size="small" icon={Plus} onClick={() => setAdding(true)}>
              Add model
            </Button>
          </div>
        )
      }
    >
      {!data && !error && <SkeletonLines />}
      {error && <Problem what="The models could not be listed." error={error} onRetry={refetch} />}
      {data && models.length === 0 && (
        <p className="text-text-secondary">
          There are none yet. Add a key, start a model server, or choose a model’s file above.
        </p>
      )}
      {models.length > 0 && !models.some(({ enabled }) => enabled) && (
        <p className="text-warning-foreground">None is switched on, so menus have nothing to offer.</p>
      )}
      {models.length > SEARCHED_FROM && (
        <div>
          <SearchField
            label="Search models"
            placeholder="Search models"
            value={search}
            onChange={setSearch}
          />
        </div>
      )}
      {search && groups.length === 0 && <p className="text-text-secondary">No model is called that.</p>}
      {groups.map((group) => (
        <PlaceModels key={group.place.id} group={group} catalog={catalog} isSearched={search !== ""} />
      ))}
      {isAdding && <AddModelDialog catalog={catalog} onClose={() => setAdding(false)} />}
    </SettingGroup>
  );
}

interface PlaceModelsProps {
  /**
   * Holds only what the search has left over, so the counts below are of matches, not of all that
   * the place offers.
   */
  readonly group: ModelMenuGroup<AvailableCatalogModel>;
  readonly catalog: ModelCatalogAccess;
  /**
   * True as soon as anything is typed. Old models that match are then shown without a further
   * click.
   */
  readonly isSearched: boolean;
}

/** One service's models. Most services also have many that few people want. */
function PlaceModels({ group: { place, options }, catalog, isSearched }: PlaceModelsProps) {
  // Only ever set to true: once unfolded, the place stays so until it leaves the screen, for
  // example because a search finds nothing in it.
  const [isWhole, setWhole] = useState(false);
  // What is switched off stays where it is.
  const [usual] = useState(
    () => new Set(options.filter(({ model }) => isUsual(model)).map(({ value }) => value)),
  );
  // The remembered set and the present state are both asked. A legacy model that was on at first
  // and is now switched off stays through the set, so its switch doesn't vanish under the pointer.
  // One that is switched on later comes in through the second test.
  const shown =
    isWhole || isSearched
      ? options
      : options.filter(({ value, model }) => usual.has(value) || isUsual(model));
  // With 10 options, 3 of them legacy and switched off from the start, 7 are shown and the button
  // offers 3. During a search, or once unfolded, it is 0 and the button goes.
  const hiddenCount = options.length - shown.length;
  return (
    <section aria-label={place.name}>
      <h4 className="mb-3 font-semibold text-text-secondary">{place.name}</h4>
      <ul className="flex flex-col gap-4">
        {shown.map(({ value, label, hint, model }) => (
          <li key={value} className="flex items-start gap-2">
            <div className="min-w-0 flex-1">
              <Switch
                label={label}
                hint={hint}
                checked={model.enabled}
                onChange={(isOn) => catalog.setEnabled(model, isOn)}
              />
            </div>
            {model.source === "custom" && (
              <IconButton
                icon={Trash2}
                label={`Remove ${label}`}
                onClick={() => void remove(catalog, model)}
              />
            )}
          </li>
        ))}
      </ul>
      {hiddenCount > 0 && (
        <Button kind="quiet" size="small" className="mt-3 -ml-2.5" onClick={() => setWhole(true)}>
          Show {countOf(hiddenCount, "older or special model")}
        </Button>
      )}
    </section>
  );
}

/**
 * Hides only what meets three conditions together: switched off, not added by hand, and legacy. An
 * added model has to stay in sight, since its button for removal is in its row.
 */
const isUsual = ({ enabled, lifecycle, source }: AvailableCatalogModel): boolean =>
  enabled || source === "custom" || lifecycle !== "legacy";

/** By its name, its id, or who offers it. */
const isNamed = ({ displayName, executionTargetId }: AvailableCatalogModel, search: string): boolean =>
  `${displayName} ${executionTargetId}`.toLowerCase().includes(search.trim().toLowerCase());

/** Services tell it only to whoever has their key. */
async function lookAnew({ data, refresh }: ModelCatalogAccess, queries: QueryClient): Promise<void> {
  try {
    // Waited for before the refresh, which needs the keys. If unlocking fails, nothing is
    // refreshed and the error is told below. Without a model paid by token, this step is left out.
    if (data?.models.some(isPaidByToken)) await unlockSecrets();
    // Both start together. Invalidating makes the row of the model server look again while it is
    // on the screen.
    await Promise.all([refresh(), queries.invalidateQueries({ queryKey: LOCAL_SERVER_KEY })]);
    notify("info", "New models are listed as soon as they are found.");
  } catch (error) {
    notify("error", `New models could not be looked for. ${explainBriefly(error)}`);
  }
}

/** Undone with a click, so nobody is asked. */
async function remove(catalog: ModelCatalogAccess, model: AvailableCatalogModel): Promise<void> {
  const { runtime, providerModelId, displayName } = model;
  // The same three fields serve the removal and the undoing, so Undo adds back exactly the entry
  // that was taken out.
  const custom = { runtime, providerModelId, displayName };
  // Shared, because Undo runs long after the block below has ended. Its failure would not reach
  // that catch and needs one of its own.
  const fail = (error: unknown) =>
    notify("error", `The list of models could not be changed. ${explainBriefly(error)}`);
  try {
    // The message with Undo comes only after the removal has succeeded; otherwise it would offer
    // to add back a model that was never gone.
    await catalog.removeCustom(custom);
    const undo = { label: "Undo", run: () => void catalog.addCustom(custom).catch(fail) };
    notify("success", `${displayName} is removed from the list.`, { action: undo });
  } catch (error) {
    fail(error);
  }
}

/*
 * A form that adds a model by its id to one of the places where models run. The catalog gives the
 * places to choose from and also the models already known there. If the id is among those, the
 * known model is switched on; otherwise a custom one is stored under the given name. Either way
 * the person gets a notification and the dialog closes.
 */
import { useState } from "react";
import { type ModelPlace, modelMenuOptions } from "../../models/model-menu-options.ts";
import type { ModelCatalogAccess } from "../../models/use-model-catalog.ts";
import { notify } from "../../notifications/notify.ts";
import { Labelled, TextField } from "../../primitives/field.tsx";
import { FormDialog } from "../../primitives/form-dialog.tsx";
import { Select } from "../../primitives/select.tsx";
import { nameCustomModel } from "./name-custom-model.ts";

interface AddModelDialogProps {
  readonly catalog: ModelCatalogAccess;
  readonly onClose: () => void;
}

/** For a model that a service has and doesn't list. */
export function AddModelDialog({ catalog, onClose }: AddModelDialogProps) {
  // Two places are left out of the choice. While the catalog has no data the list is empty, so
  // there is no group and the form isn't ready.
  const groups = modelMenuOptions(catalog.data?.models ?? []).filter(
    ({ place }) => place.id !== "local-gemma" && place.id !== "ollama-cloud",
  );
  // The first place is taken only at the first render, so later changes in the catalog don't
  // override what the person has chosen.
  const [placeId, setPlaceId] = useState<ModelPlace["id"] | undefined>(groups[0]?.place.id);
  const [id, setId] = useState("");
  const [name, setName] = useState("");
  const group = groups.find(({ place }) => place.id === placeId);
  // The assertions on group rest on isReady below, which is false while no place is found or the
  // id is blank.
  const add = async () => {
    const modelId = id.trim();
    // The colon makes the comparison begin at a separator: "mini" fits "service:mini" but not
    // "service:gpt-mini".
    const listed = group!.options.find(({ model }) => model.executionTargetId.endsWith(`:${modelId}`));
    if (listed) {
      catalog.setEnabled(listed.model, true);
      notify("info", `${listed.label} was in the list already. It is switched on.`);
    } else {
      // A name of nothing but spaces counts as empty, so the id takes its place. It is put after
      // the spread below so that it wins over a displayName from there.
      const displayName = name.trim() || modelId;
      await catalog.addCustom({ ...nameCustomModel(group!.place.id, modelId), displayName });
      notify("success", `${displayName} is in the list.`);
    }
    // Reached only if nothing above has thrown. When addCustom fails, the dialog isn't closed here
    // and the typed values are still in its state.
    onClose();
  };
  return (
    <FormDialog
      title="Add a model"
      description="For one that its service doesn’t list, such as a preview or one of your own."
      submitLabel="Add model"
      values={[placeId, id, name]}
      isReady={group !== undefined && id.trim() !== ""}
      failure="The model could not be added."
      onSubmit={add}
      onClose={onClose}
    >
      <Labelled label="Where it runs">
        {(ids) => (
          <Select
            {...ids}
            value={placeId ?? ""}
            options={groups.map(({ place }) => ({ value: place.id, label: place.name }))}
            onChange={(chosen) => setPlaceId(chosen as ModelPlace["id"])}
          />
        )}
      </Labelled>
      <TextField
        label="Id"
        hint="Exactly as the service writes it."
        spellCheck={false}
        autoComplete="off"
        value={id}
        onChange={(event) => setId(event.target.value)}
      />
      <TextField
        label="Name"
        hint="As menus show it. Its id when you leave this empty."
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
    </FormDialog>
  );
}

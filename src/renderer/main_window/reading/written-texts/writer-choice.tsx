/*
 * Lets somebody choose between the small local model and the models of their services, and saves
 * that as a user preference. The selection shown comes from the plan's writer, not from state of
 * its own. After saving, onChange lets the caller fetch a new plan, and with it the select moves
 * to the new writer.
 */
import { ENGINE_PREFERENCE_KEY, type TextPlan } from "../../../../../shared/augmentation/entry-texts.ts";
import { SettingsIpcChannel } from "../../../../../shared/channels/settings.ts";
import { ask } from "../../bridge/ask.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { notify } from "../../notifications/notify.ts";
import { Labelled } from "../../primitives/field.tsx";
import { Select } from "../../primitives/select.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { useAccount } from "../../queries/account.ts";
import { listUsableModels } from "../../settings/assistant/model-choice.tsx";

/**
 * Shares the select's values with the ids of service models, and choose tells the two apart by
 * this word.
 */
const LOCAL = "local";

interface WriterChoiceProps {
  readonly writer: TextPlan["writer"];
  readonly onChange: () => void;
}

/** Who writes summaries and translations from now on. */
export function WriterChoice({ writer, onChange }: WriterChoiceProps) {
  const { id: userId } = useAccount().user;
  const { data: catalog } = useModelCatalog();
  // Local places are left out because one fixed option stands for them. Until the catalog has come
  // the list is empty and that option is the sole one.
  const services = modelMenuOptions(listUsableModels(catalog?.models ?? [])).filter(
    ({ place }) => !place.isLocal,
  );
  const choose = async (chosen: string) => {
    // "local" is saved as a mode alone; any other value is saved as remote, with the value as its
    // modelId.
    const preference = chosen === LOCAL ? { mode: "local" } : { mode: "remote", modelId: chosen };
    try {
      await ask(SettingsIpcChannel.UPDATE_USER_SETTINGS, {
        userId,
        preferences: { [ENGINE_PREFERENCE_KEY]: preference },
      });
      // Reached only once the preference is saved. If saving fails, the writer stays as it was,
      // and so does the selection shown.
      onChange();
    } catch (error) {
      notify("error", `The choice could not be saved. ${explainBriefly(error)}`);
    }
  };
  return (
    <Labelled label="Written by">
      {({ id }) => (
        <Select
          id={id}
          className="w-full"
          value={writer.kind === "local" ? LOCAL : writer.modelId}
          options={[
            { value: LOCAL, label: "The small model on this computer" },
            ...services.flatMap(({ place, options }) =>
              options.map(({ label, hint, model }) => ({
                value: model.executionTargetId,
                label,
                hint: [place.name, hint].filter(Boolean).join(" · "),
              })),
            ),
          ]}
          onChange={(chosen) => void choose(chosen)}
        />
      )}
    </Labelled>
  );
}

/*
 * Two quiet menus for the composer: who answers, and with which model. Both hold no state: the
 * caller passes in the current choice and is told of a new one. The model menu has one more
 * option, which leads to the settings instead of choosing.
 */
import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { isOutsideModel } from "../../models/model-id.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { findMaker } from "../../outside-assistants/makers.ts";
import { Select } from "../../primitives/select.tsx";
import { goTo } from "../../routing/route.ts";

interface AgentChoiceProps {
  readonly agents: readonly AgentSettings[];
  readonly agent: AgentSettings | undefined;
  readonly onChange: (agentId: string) => void;
}

/** Only who begins a conversation chooses its agent. */
export function AgentChoice({ agents, agent, onChange }: AgentChoiceProps) {
  // With fewer than two agents there is nothing to choose. Without a current one there is no value
  // to show, so the menu stays away then too.
  if (agents.length < 2 || !agent) return null;
  const options = agents.map(({ id, name, description }) => ({
    value: id,
    label: name,
    ...(description && { hint: description }),
  }));
  return (
    <Select
      quiet
      className="min-w-0"
      label="Who answers"
      value={agent.id}
      options={options}
      onChange={onChange}
    />
  );
}

interface ModelChoiceProps {
  readonly models: readonly AvailableCatalogModel[];
  readonly model: AvailableCatalogModel | undefined;
  /** Somebody looks for a model that may only just have come. */
  readonly onOpen: () => unknown;
  readonly onChange: (model: AvailableCatalogModel) => void;
}

/**
 * Shares the menu's values with the model keys, so no model may have this key.
 */
const SET_UP = "set-up";

export function ModelChoice({ models, model, onOpen, onChange }: ModelChoiceProps) {
  // Flattens the groups by place into one list, so the place has to be told with each option: in
  // the label for outside models, whose hint names the account, and otherwise at the start of the
  // hint. An absent hint is filtered out, so no separator is left dangling.
  const options = modelMenuOptions(models).flatMap(({ place, options }) =>
    options.map(({ value, label, hint, model }) =>
      isOutsideModel(model)
        ? { value, label: `${place.name} · ${label}`, hint: `With your account at ${findMaker(model)?.name}` }
        : { value, label, hint: [place.name, hint].filter(Boolean).join(" · ") },
    ),
  );
  const choose = (value: string) => {
    // SET_UP is found among no models and so leads to the settings, as would the key of a model
    // that has left the list meanwhile. The current hash goes along as the way back.
    const chosen = models.find(({ key }) => key === value);
    if (chosen) onChange(chosen);
    else goTo("/settings/models", { back: window.location.hash });
  };
  return (
    <Select
      quiet
      className="min-w-0"
      label="Model"
      placeholder="Choose a model"
      value={model?.key ?? ""}
      options={[...options, { value: SET_UP, label: "Set up models" }]}
      onOpen={onOpen}
      onChange={choose}
    />
  );
}

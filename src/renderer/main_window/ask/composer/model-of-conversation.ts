import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { mayBePicked } from "../../../../../shared/models/model-info.ts";
import { BUILT_IN_MODEL_ID } from "../../../../../shared/models/static-models.ts";
import { remembered } from "../../bridge/remembered.ts";
import { findModel, findModelByKey, providerOf } from "../../models/model-id.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";

/** By its key: what was chosen last counts for the next conversation. */
export const latestModelKey = remembered<string | null>("ask-model", null);

/** Earlier versions kept the model on this computer that was asked last. It counts where nobody has chosen one. */
const askedHere = remembered<string | null>("ask-local-model", null).value;

interface Choice {
  /** What is chosen for the next message. */
  readonly modelKey: string | undefined;
  readonly thread: Pick<AgentThreadSummary, "model"> | undefined;
  readonly agent: Pick<AgentSettings, "kind" | "name" | "model"> | undefined;
  /** Whose model agents have without one of their own. */
  readonly heir: Pick<AgentSettings, "model"> | undefined;
}

interface WantedModel {
  readonly key?: string;
  readonly id?: string;
  /** What a person is told where it isn't there. */
  readonly gone: string;
}

const START_OR_CHOOSE = "Start its server, or choose another one.";

/** The model that somebody has chosen, if anybody has. */
export function findWantedModel({ modelKey, thread, agent, heir }: Choice): WantedModel | undefined {
  const ofLast = (key: string) => ({
    key,
    gone: `The model that you chose last can’t be reached now. ${START_OR_CHOOSE}`,
  });
  if (modelKey) return ofLast(modelKey);
  if (thread?.model) {
    const help = thread.model.startsWith("local-server/") ? START_OR_CHOOSE : "Choose another one.";
    return { id: thread.model, gone: `The model of this conversation can’t be reached now. ${help}` };
  }
  const ofAgent = agent?.kind === "default" ? undefined : agent?.model;
  if (!ofAgent && latestModelKey.value) return ofLast(latestModelKey.value);
  const id = ofAgent ?? heir?.model;
  if (!id || id === BUILT_IN_MODEL_ID) return askedHere ? ofLast(askedHere) : undefined;
  return { id, gone: `The model of ${agent?.name} can’t be reached now. ${START_OR_CHOOSE}` };
}

/** Who answers. Nobody takes the place of a model that was chosen: it may be somebody else's. */
export function chooseModel(
  models: readonly AvailableCatalogModel[],
  choice: Choice,
): AvailableCatalogModel | undefined {
  const wanted = findWantedModel(choice);
  if (wanted) {
    return wanted.id === undefined ? findModelByKey(models, wanted.key) : findModel(models, wanted.id);
  }
  const pickable = models.filter((model) => mayBePicked(providerOf(model)));
  return findModel(pickable, BUILT_IN_MODEL_ID) ?? modelMenuOptions(pickable)[0]?.options[0]?.model;
}

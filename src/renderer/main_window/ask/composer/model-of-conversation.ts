import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { unchosenModelOf } from "../../../../../shared/agent/model-of-conversation.ts";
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

type Conversation = Partial<Pick<AgentThreadSummary, "model" | "metadata">>;

interface Choice {
  /** What is chosen for the next message. */
  readonly modelKey: string | undefined;
  readonly thread: Conversation | undefined;
  readonly agent: Pick<AgentSettings, "kind" | "name" | "model"> | undefined;
  /** Whose model agents have without one of their own. */
  readonly heir: Pick<AgentSettings, "model"> | undefined;
}

interface WantedModel {
  readonly key?: string;
  readonly id?: string;
  /** Whether another one of this computer's server answers where that no longer has it. */
  readonly mayBeReplaced?: boolean;
  /** What a person is told where it isn't there. */
  readonly gone: string;
}

const START_OR_CHOOSE = "Start its server, or choose another one.";

/** The model that somebody has chosen, if anybody has, or that has answered in the conversation. */
export function findWantedModel({ modelKey, thread, agent, heir }: Choice): WantedModel | undefined {
  const ofLast = (key: string) => ({
    key,
    gone: `The model that you chose last can’t be reached now. ${START_OR_CHOOSE}`,
  });
  if (modelKey) return ofLast(modelKey);
  const ofAgent = agent?.kind === "default" ? undefined : agent?.model;
  const usual = ofAgent ?? heir?.model;
  const id = usual === BUILT_IN_MODEL_ID ? undefined : usual;
  // Who has only answered there, as on Telegram, gives way to what the agent has got since, but nobody here to a service.
  const noted = unchosenModelOf(thread?.metadata ?? {});
  const givesWay = noted && id && (isHere(id) || !isHere(noted));
  if (thread?.model && !givesWay) {
    const help = thread.model.startsWith("local-server/") ? START_OR_CHOOSE : "Choose another one.";
    const gone = `The model of this conversation can’t be reached now. ${help}`;
    return { id: thread.model, mayBeReplaced: Boolean(noted), gone };
  }
  if (!thread?.model && !ofAgent && latestModelKey.value) return ofLast(latestModelKey.value);
  if (!id) return askedHere ? ofLast(askedHere) : undefined;
  const gone = `The model of ${agent?.name} can’t be reached now. ${START_OR_CHOOSE}`;
  return { id, mayBeReplaced: true, gone };
}

const isHere = (modelId: string): boolean => modelId.startsWith("local-");

/** Who answers. No other provider's model takes the place of one that was chosen: it may be somebody else's. */
export function chooseModel(
  models: readonly AvailableCatalogModel[],
  choice: Choice,
): AvailableCatalogModel | undefined {
  const { key, id, mayBeReplaced } = findWantedModel(choice) ?? {};
  if (key) return findModelByKey(models, key);
  if (id) {
    const others = mayBeReplaced && isHere(id) ? models : [];
    return findModel(models, id) ?? others.find((model) => id.startsWith(`${providerOf(model)}/`));
  }
  const pickable = models.filter((model) => mayBePicked(providerOf(model)));
  return findModel(pickable, BUILT_IN_MODEL_ID) ?? modelMenuOptions(pickable)[0]?.options[0]?.model;
}

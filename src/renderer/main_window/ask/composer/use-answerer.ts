import { useEffect, useEffectEvent } from "react";
import { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { refetchAgents, useAgents } from "../../agents/use-agents.ts";
import { useStore } from "../../bridge/store.ts";
import { usePushed } from "../../bridge/use-pushed.ts";
import { isOutsideKey } from "../../models/model-id.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { listOutsideModels } from "../../outside-assistants/list-outside-models.ts";
import { useAskedAssistants } from "../../outside-assistants/use-outside-assistants.ts";
import { useVault } from "../../queries/vault-context.ts";
import { listUsableModels } from "../../settings/assistant/model-choice.tsx";
import type { Draft } from "./draft.ts";
import { chooseModel, findWantedModel, latestModelKey } from "./model-of-conversation.ts";

/** A model server tells nobody that it has started. */
const LOOK_EVERY_MS = 2_000;

/** Who answers the next message, and who else could. While the conversation is being read, nobody knows. */
export function useAnswerer(thread: AgentThreadSummary | undefined, draft: Draft, isReading: boolean) {
  const { id: vaultId } = useVault();
  const { data: catalog, error, refetch } = useModelCatalog();
  const { data: agents = [], isFetching, isPending: areAgentsUnknown } = useAgents();
  // The first answer can have given the default agent its model.
  usePushed(AgentEventType.STREAM_COMPLETE, () => void refetchAgents());
  useStore(latestModelKey);
  const { scope, agentId: chosenId, modelKey } = draft;
  const ofProject =
    scope?.kind === "project"
      ? agents.find((each) => each.vaultId === vaultId && each.projectId === String(scope.id))
      : undefined;
  const agentId = thread?.agentId ?? ofProject?.id ?? chosenId;
  const known = agents.find(({ id }) => id === agentId);
  const agent = known ?? agents[0];
  const { assistants, haveMore } = useAskedAssistants(catalog?.models);
  const found = catalog && [
    ...listUsableModels(catalog.models),
    ...listOutsideModels(catalog, assistants, thread?.model),
  ];
  // Nobody else answers only because the assistant outside that was chosen takes longer to be found.
  const wantedKey = modelKey ?? (thread?.model ? undefined : latestModelKey.value);
  const isWantedThere = found?.some(({ key }) => key === wantedKey) || !isOutsideKey(wantedKey);
  const isTooEarly = areAgentsUnknown || (haveMore && (found?.length === 0 || !isWantedThere));
  const models = isTooEarly ? undefined : found;
  const choice = { modelKey, thread, agent, heir: agents.find(({ kind }) => kind === "default") };
  const model = isReading ? undefined : models && chooseModel(models, choice);
  const isMissing = !isReading && models !== undefined && !model;
  const lookAgain = useEffectEvent(() => void refetch());
  useEffect(() => {
    const timer = isMissing ? setInterval(lookAgain, LOOK_EVERY_MS) : undefined;
    return () => clearInterval(timer);
  }, [isMissing]);
  return {
    models,
    agent,
    error,
    refetch,
    /** Whoever began a conversation answers in it for good. */
    isAgentGone: thread?.agentId !== undefined && agent !== undefined && !known && !isFetching,
    model,
    /** Why nobody answers, though there are models. */
    trouble:
      isMissing && models.length > 0 ? (findWantedModel(choice)?.gone ?? "Choose who answers.") : undefined,
    /** Those of projects come with these. */
    agents: thread || ofProject ? [] : agents.filter(({ kind }) => kind === "default" || kind === "own"),
  };
}

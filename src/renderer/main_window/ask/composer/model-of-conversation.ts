import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { remembered } from "../../bridge/remembered.ts";
import { findModel } from "../../models/model-id.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";

/** By its key: what was chosen last counts for the next conversation. */
export const latestModelKey = remembered<string | null>("ask-model", null);

/** For models of assistants outside, the assistant. */
export const providerOf = ({ executionTargetId }: Pick<AvailableCatalogModel, "executionTargetId">): string =>
  executionTargetId.split(":", 1)[0]!;

interface Choice {
  /** What is chosen for the next message. */
  readonly modelKey: string | undefined;
  readonly thread: Pick<AgentThreadSummary, "model"> | undefined;
  readonly agent: Pick<AgentSettings, "kind" | "model"> | undefined;
}

/** Who answers. Nobody takes the place of a conversation's own model unasked: it may be somebody else's. */
export function chooseModel(
  models: readonly AvailableCatalogModel[],
  { modelKey, thread, agent }: Choice,
): AvailableCatalogModel | undefined {
  const byKey = (key: string | null | undefined) => models.find((model) => model.key === key);
  const byId = (id: string | null | undefined) => (id ? findModel(models, id) : undefined);
  const chosen = byKey(modelKey);
  if (chosen || thread?.model) return chosen ?? byId(thread?.model);
  const ofAgent = byId(agent?.model);
  return (
    (agent?.kind === "default" ? undefined : ofAgent) ??
    byKey(latestModelKey.value) ??
    ofAgent ??
    modelMenuOptions(models)[0]?.options[0]?.model
  );
}

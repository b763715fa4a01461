import type { AgentChanges, AgentSettings, NewAgent } from "../../../../../shared/agent/agent-settings.ts";
import { remembered } from "../../bridge/remembered.ts";
import { chosenTools, toToolLists } from "./tool-lists.ts";

/** What was changed of an agent and not saved yet. */
export type AgentDraft = Pick<AgentChanges, "name" | "model" | "instructions" | "actionPolicies"> & {
  readonly tools?: readonly string[] | "all";
};

/** Takes the place of its id while it has none. */
export const NEW_AGENT = "new";

/** They stay when one looks something up, and over a restart. */
export const agentDrafts = remembered<Readonly<Record<string, AgentDraft>>>("agent-drafts", {});

export function putDraft(agentId: string, changes: AgentDraft | undefined): void {
  agentDrafts.set(({ [agentId]: draft, ...others }) =>
    changes ? { ...others, [agentId]: { ...draft, ...changes } } : others,
  );
}

/** The agent as it would be saved. */
export function withDraft(agent: AgentSettings, { tools, ...changes }: AgentDraft) {
  const chosen = tools === undefined ? chosenTools(agent) : tools === "all" ? undefined : tools;
  return { ...agent, ...changes, chosen };
}

export function toChanges(agent: AgentSettings, { tools, ...changes }: AgentDraft): AgentChanges {
  const { instructions } = changes;
  return {
    ...changes,
    // Without its own, such an agent has those of the default one, and that one those it came with.
    ...(instructions?.trim() === "" && agent.kind !== "own" && { instructions: null }),
    ...(tools && toToolLists(tools === "all" ? undefined : tools, agent)),
  };
}

/** An agent before it is created. */
export const blankAgent = (model: string | null): AgentSettings => ({
  id: "",
  kind: "own",
  name: "",
  description: null,
  icon: null,
  model,
  instructions: "",
  toolIds: [],
  searchableToolIds: [],
  trustLevel: "trusted",
  actionPolicies: null,
  standingApprovals: {},
  vaultId: null,
  projectId: null,
});

export function toNewAgent(blank: AgentSettings, draft: AgentDraft): NewAgent {
  const { name, model, instructions, toolIds, searchableToolIds } = { ...blank, ...toChanges(blank, draft) };
  return { name, model: model ?? "", instructions: instructions ?? "", toolIds, searchableToolIds };
}

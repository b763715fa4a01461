/*
 * Chooses by the address between the editor of one agent and the page with all assistant settings.
 * The agents and the model catalog are asked for once here and handed down to the sections.
 * Sections that need the agents appear only when these have been loaded.
 */
import { Plus } from "lucide-react";
import { useAgents } from "../../agents/use-agents.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { Button } from "../../primitives/button.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { goTo, useRoute } from "../../routing/route.ts";
import { SettingGroup, SettingsPage } from "../setting-list.tsx";
import { NEW_AGENT } from "./agent-draft.ts";
import { AgentEditor } from "./agent-editor.tsx";
import { AgentRow } from "./agent-row.tsx";
import { AllowedForGood } from "./allowed-for-good.tsx";
import { listUsableModels } from "./model-choice.tsx";
import { NoModel } from "./no-model.tsx";
import { WhatItRemembers } from "./remembered/what-it-remembers.tsx";
import { ServicesThatRead } from "./services-that-read.tsx";
import { SpendingSettings } from "./spending-settings.tsx";

/** The agents, or the one that the address names. */
export function AssistantSettings() {
  // For "/settings/assistant/abc" the third part is "abc". Without one the whole page is shown.
  const [, , agentId] = useRoute().parts;
  const { data: agents, error, refetch } = useAgents();
  // Undefined while loading, and the notice about a missing model waits for it, so it doesn't
  // flash up at the start.
  const catalog = useModelCatalog().data;
  // An address that names an agent shows the page below until the agents are there. It also does
  // so for an id that is not in the list, such as that of an agent just deleted.
  if (agentId && agents) {
    const agent = agents.find(({ id }) => id === agentId);
    // The key gives each agent an editor of its own, so an open dialog or a failed saving doesn't
    // carry over to the next one. For a new agent nothing is found, and the editor takes undefined
    // as just that.
    if (agent || agentId === NEW_AGENT) return <AgentEditor key={agentId} agent={agent} agents={agents} />;
  }
  return (
    <SettingsPage
      title="Assistant"
      description="Agents answer you and work for you. What only reads, they do by themselves; before they change, open or delete something, they ask you."
    >
      {catalog && listUsableModels(catalog.models).length === 0 && <NoModel />}
      <SettingGroup
        title="Agents"
        description="Each has its own model, instructions and tools."
        actions={
          <Button size="small" icon={Plus} onClick={() => goTo(`/settings/assistant/${NEW_AGENT}`)}>
            New agent
          </Button>
        }
      >
        {!agents && !error && <SkeletonLines />}
        {error && <Problem what="The agents could not be listed." error={error} onRetry={refetch} />}
        {agents?.map((agent) => (
          <AgentRow key={agent.id} agent={agent} models={catalog?.models} />
        ))}
      </SettingGroup>
      {agents && <WhatItRemembers agents={agents} />}
      {agents && <AllowedForGood agents={agents} />}
      <ServicesThatRead />
      <SpendingSettings agents={agents} models={catalog?.models} />
    </SettingsPage>
  );
}

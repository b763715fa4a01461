import { useMutation } from "@tanstack/react-query";
import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type { ProjectResponse } from "../../../../../shared/projects/project-record.ts";
import { refetchAgents, useAgents } from "../../agents/use-agents.ts";
import { ask } from "../../bridge/ask.ts";
import { useStore } from "../../bridge/store.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { useSubmission } from "../../primitives/use-submission.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { Problem } from "../../problems/problem.tsx";
import { useVault } from "../../queries/vault-context.ts";
import { agentDrafts, putDraft, toChanges } from "../../settings/assistant/agent-draft.ts";
import { AllowedForGood } from "../../settings/assistant/allowed-for-good.tsx";
import { Instructions } from "../../settings/assistant/instructions.tsx";
import { listUsableModels, ModelChoice } from "../../settings/assistant/model-choice.tsx";
import { NoModel } from "../../settings/assistant/no-model.tsx";

/** The assistant that works for this project alone. */
export function ProjectAssistant({ project }: { readonly project: ProjectResponse }) {
  const { id: vaultId } = useVault();
  const { data: agents, error, refetch } = useAgents();
  const catalog = useModelCatalog().data;
  if (error) return <Problem what="The assistant could not be read." error={error} onRetry={refetch} />;
  if (!agents) return <SkeletonLines />;
  const agent = agents.find((each) => each.vaultId === vaultId && each.projectId === String(project._id));
  if (!agent) {
    return <p className="text-text-secondary">This project has no assistant. A new project gets one.</p>;
  }
  return (
    <div className="flex flex-col gap-9">
      {catalog && listUsableModels(catalog.models).length === 0 && <NoModel />}
      <AgentChoices agent={agent} heir={agents[0]?.name} />
      <section aria-label="What it may do">
        <h2 className="text-base font-semibold">What it may do</h2>
        <ul className="mt-2 flex list-disc flex-col gap-1 pl-4.5 text-text-secondary marker:text-text-tertiary">
          <li>It reads what this project covers and the project’s documents. For it, nothing else exists.</li>
          <li>Before it changes, opens or deletes something, it asks you.</li>
        </ul>
      </section>
      <AllowedForGood agents={[agent]} />
    </div>
  );
}

interface AgentChoicesProps {
  readonly agent: AgentSettings;
  /** The default agent, whose model and instructions count where there are no others. */
  readonly heir: string | undefined;
}

function AgentChoices({ agent, heir }: AgentChoicesProps) {
  const draft = useStore(agentDrafts)[agent.id];
  const save = (changes: Parameters<typeof toChanges>[1]) =>
    ask(AgentIpcChannel.UPDATE_AGENT, { agentId: agent.id, changes: toChanges(agent, changes) }).then(
      refetchAgents,
    );
  const choosing = useMutation({
    mutationFn: (model: string | null) => save({ model }),
    onError: (error) => notify("error", `The model was not changed. ${explainBriefly(error)}`),
  });
  const saving = useSubmission(async () => {
    await save(draft ?? {});
    putDraft(agent.id, undefined);
  }, draft);
  return (
    <div className="flex flex-col gap-6">
      <ModelChoice
        value={choosing.isPending ? choosing.variables : agent.model}
        heir={heir}
        onChange={choosing.mutate}
      />
      <div>
        <Instructions
          kind="project"
          value={draft?.instructions ?? agent.instructions}
          heir={heir}
          onChange={(instructions) => putDraft(agent.id, { instructions })}
        />
        {saving.isError && <Problem what="The instructions could not be saved." error={saving.error} />}
        {draft && (
          <div className="mt-3 flex justify-end gap-2">
            <Button onClick={() => putDraft(agent.id, undefined)}>Cancel</Button>
            <Button kind="primary" busy={saving.isPending} onClick={() => saving.mutate()}>
              Save
            </Button>
          </div>
        )}
      </div>
    </div>
  );
}

import { useMutation, useQuery } from "@tanstack/react-query";
import { AGENT_CHANGES_ENTITY } from "../../../../../../shared/agent/agent-change.ts";
import type { AgentSettings } from "../../../../../../shared/agent/agent-settings.ts";
import type { RememberedFact } from "../../../../../../shared/agent/remembered.ts";
import { AgentIpcChannel } from "../../../../../../shared/channels/agent.ts";
import { showHidden } from "../../../../../../shared/show-hidden.ts";
import { ask } from "../../../bridge/ask.ts";
import { runAction } from "../../../bridge/run-action.ts";
import { formatDay } from "../../../formats/times.ts";
import { notify } from "../../../notifications/notify.ts";
import { Button } from "../../../primitives/button.tsx";
import { SkeletonLines } from "../../../primitives/skeleton.tsx";
import { explainBriefly } from "../../../problems/explain-problem.ts";
import { Problem } from "../../../problems/problem.tsx";
import { QueryFamily } from "../../../queries/query-family.ts";
import { useVault } from "../../../queries/vault-context.ts";
import { SettingGroup, SettingRow } from "../../setting-list.tsx";
import { ConversationCopies } from "./conversation-copies.tsx";

/** The facts that the assistant knows in every conversation of the vault, and copies of conversations. */
export function WhatItRemembers({ agents }: { readonly agents: readonly AgentSettings[] }) {
  const { id: vaultId } = useVault();
  const facts = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, AGENT_CHANGES_ENTITY, "facts"],
    queryFn: () => ask(AgentIpcChannel.LIST_FACTS, { vaultId }),
    staleTime: 0,
  });
  const refetch = () => void facts.refetch();
  return (
    <SettingGroup
      title="What it remembers"
      description="What you have told it to keep in mind, in all conversations of this vault."
    >
      {facts.isPending && <SkeletonLines />}
      {facts.error && (
        <Problem what="What it remembers could not be read." error={facts.error} onRetry={refetch} />
      )}
      {facts.data?.length === 0 && (
        <p className="text-text-tertiary">
          Nothing yet. Tell it in a conversation what it should remember, and you find it here.
        </p>
      )}
      {facts.data?.map((fact) => (
        <Fact key={fact.id} fact={fact} onChanged={refetch} />
      ))}
      <ConversationCopies agents={agents} />
    </SettingGroup>
  );
}

function Fact({ fact, onChanged }: { readonly fact: RememberedFact; readonly onChanged: () => void }) {
  const { id: recordId, category, content, createdAt } = fact;
  const { id: vaultId } = useVault();
  // Another vault may be open by then.
  const undo = () =>
    runAction("memory.remember", { vaultId, category, content }).then(onChanged, (error: unknown) =>
      notify("error", `It could not be remembered again. ${explainBriefly(error)}`),
    );
  const forgetting = useMutation({
    mutationFn: () => ask(AgentIpcChannel.FORGET_FACT, { recordId }),
    onSuccess: () => {
      notify("success", "Forgotten", { action: { label: "Undo", run: () => void undo() } });
      onChanged();
    },
    onError: (error) => notify("error", `It could not be forgotten. ${explainBriefly(error)}`),
  });
  return (
    <SettingRow
      label={showHidden(content)}
      hint={`${category === "project" ? "About a project" : "About you"}, since ${formatDay(new Date(createdAt))}`}
    >
      <Button
        busy={forgetting.isPending}
        aria-label={`Forget: ${content}`}
        onClick={() => forgetting.mutate()}
      >
        Forget
      </Button>
    </SettingRow>
  );
}

/*
 * Lists the standing approvals of all agents in one group and lets the user take back each of
 * them. The approvals are part of the agents' settings, so there is no query for them here: taking
 * one back asks the main process, then has the agents fetched again, and the row goes when the new
 * list arrives.
 */
import { useMutation } from "@tanstack/react-query";
import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { nameTool } from "../../agents/describe-tool.ts";
import { refetchAgents } from "../../agents/use-agents.ts";
import { useTools } from "../../agents/use-tools.ts";
import { ask } from "../../bridge/ask.ts";
import { formatDay } from "../../formats/times.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { SettingGroup, SettingRow } from "../setting-list.tsx";

/** What agents do without asking, because the user has once said "always". Nothing while there is nothing. */
export function AllowedForGood({ agents }: { readonly agents: readonly AgentSettings[] }) {
  // One row for each pair of agent and action: two agents with two approvals and one make three
  // rows. The same action can be approved for several agents, which is why the key of a row needs
  // both ids.
  const approvals = agents.flatMap((agent) =>
    Object.entries(agent.standingApprovals).map(([actionId, { grantedAt }]) => ({
      agent,
      actionId,
      grantedAt,
    })),
  );
  // Without this the title and description would stand above an empty group.
  if (approvals.length === 0) return null;
  return (
    <SettingGroup title="Always allowed" description="You have said that this needs no question any more.">
      {approvals.map((approval) => (
        <StandingApproval key={`${approval.agent.id} ${approval.actionId}`} {...approval} />
      ))}
    </SettingGroup>
  );
}

interface StandingApprovalProps {
  readonly agent: AgentSettings;
  readonly actionId: string;
  readonly grantedAt: number;
}

function StandingApproval({ agent, actionId, grantedAt }: StandingApprovalProps) {
  // Empty until the tools have been loaded, so the name can change once they are there.
  const { data: tools = [] } = useTools();
  const name = nameTool(tools, actionId);
  // The fetching is part of the mutation, so the button stays busy until the list has been renewed
  // and not just until the request is answered.
  const takingBack = useMutation({
    mutationFn: () =>
      ask(AgentIpcChannel.TAKE_BACK_STANDING_APPROVAL, { agentId: agent.id, actionId }).then(refetchAgents),
    onError: (error) => notify("error", `This could not be taken back. ${explainBriefly(error)}`),
  });
  return (
    <SettingRow label={name} hint={`${agent.name}, since ${formatDay(grantedAt)}`}>
      <Button
        busy={takingBack.isPending}
        aria-label={`Have ${agent.name} ask again: ${name}`}
        onClick={() => takingBack.mutate()}
      >
        Ask me again
      </Button>
    </SettingRow>
  );
}

import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type { AgentSubSystem } from "../agent-subsystem.ts";
import type { Approvals } from "./start-approvals.ts";

/** Lets the window show what waits for the user, and send the answers. */
export function answerApprovalRequests(
  agents: Pick<AgentSubSystem, "onIpcEvent">,
  { desk, standing }: Approvals,
): void {
  agents.onIpcEvent(AgentIpcChannel.HITL_GET_PENDING, ({ limit }) => desk.listPending(limit));
  agents.onIpcEvent(AgentIpcChannel.HITL_RESPOND, (answer) => desk.respond(answer));
  agents.onIpcEvent(AgentIpcChannel.HITL_CANCEL, (request) => desk.withdraw(request));
  agents.onIpcEvent(AgentIpcChannel.TAKE_BACK_STANDING_APPROVAL, ({ agentId, actionId }) =>
    standing.takeBack(agentId, actionId),
  );
}

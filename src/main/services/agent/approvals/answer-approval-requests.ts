/*
 * Connects the window's IPC channels to the approval desk and the standing approvals. Each handler
 * opens the approvals only when its event arrives, so registering them opens nothing, and a
 * failure to open rejects just the call that needed it.
 */
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type { AgentSubSystem } from "../agent-subsystem.ts";
import type { ApprovalService } from "./approval-service.ts";

/** Lets the window show what waits for the user, and send the answers. */
export function answerApprovalRequests(
  agents: Pick<AgentSubSystem, "onIpcEvent">,
  approvals: ApprovalService,
): void {
  const { HITL_GET_PENDING, HITL_GET_WHOLE_FACT, HITL_RESPOND, HITL_CANCEL, TAKE_BACK_STANDING_APPROVAL } =
    AgentIpcChannel;
  agents.onIpcEvent(HITL_GET_PENDING, async ({ limit }) => (await approvals.open()).desk.listPending(limit));
  agents.onIpcEvent(HITL_GET_WHOLE_FACT, async (request) =>
    (await approvals.open()).desk.readWholeFact(request),
  );
  agents.onIpcEvent(HITL_RESPOND, async (answer) => (await approvals.open()).desk.respond(answer));
  agents.onIpcEvent(HITL_CANCEL, async (request) => (await approvals.open()).desk.withdraw(request));
  // Goes past the desk, as no question is involved: a standing approval is found by its agent and
  // action.
  agents.onIpcEvent(TAKE_BACK_STANDING_APPROVAL, async ({ agentId, actionId }) =>
    (await approvals.open()).standing.takeBack(agentId, actionId),
  );
}

import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import type { AgentSubSystem } from "../agent-subsystem.ts";
import { UsageTracker } from "../usage/usage-tracker.ts";

/** Lets the window write to the assistant and stop its answers. */
export function answerChatRequests(
  agents: Pick<AgentSubSystem, "onIpcEvent" | "engine" | "streamChat" | "cancelExecution">,
): void {
  const { STREAM_CHAT, CANCEL_EXECUTION, LIST_ACTIVE_CHATS, NOTE_APP_STATE, GET_SPENDING } = AgentIpcChannel;
  agents.onIpcEvent(STREAM_CHAT, (request) => agents.streamChat(request));
  agents.onIpcEvent(CANCEL_EXECUTION, async ({ executionId }) => ({
    success: await agents.cancelExecution(executionId),
  }));
  agents.onIpcEvent(GET_SPENDING, () => new UsageTracker(createSystemDatabaseAPI()).getSpending());
  agents.onIpcEvent(LIST_ACTIVE_CHATS, () => agents.engine.listActiveChats());
  agents.onIpcEvent(NOTE_APP_STATE, async (snapshot) => agents.engine.noteAppState(snapshot));
}

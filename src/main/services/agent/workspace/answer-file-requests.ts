/*
 * Registers four handlers through which the window asks for files. Registering opens nothing: the
 * records and the class that reads them are loaded with the first request.
 */
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type { AgentSubSystem } from "../agent-subsystem.ts";
import type { AgentWorkspaces } from "./agent-workspaces.ts";

/** Lets the window show, open and attach again what conversations have in files. */
export function answerFileRequests(
  agents: Pick<AgentSubSystem, "onIpcEvent">,
  workspaces: Pick<AgentWorkspaces, "open">,
): void {
  // A ConversationFiles holds nothing but the service, and open gives the same service again, so
  // making one for each request loses no state.
  const openFiles = async () => {
    const { ConversationFiles } = await import("./conversation-files.ts");
    return new ConversationFiles(await workspaces.open());
  };
  const { LIST_WRITTEN_FILES, LIST_ATTACHED_FILES, FIND_ATTACHED_FILE, READ_ATTACHED_FILE } = AgentIpcChannel;
  agents.onIpcEvent(LIST_WRITTEN_FILES, async (project) => (await openFiles()).listWritten(project));
  agents.onIpcEvent(LIST_ATTACHED_FILES, async ({ threadId }) => (await openFiles()).listAttached(threadId));
  agents.onIpcEvent(FIND_ATTACHED_FILE, async ({ grantId }) => (await openFiles()).findAttached(grantId));
  agents.onIpcEvent(READ_ATTACHED_FILE, async ({ grantId }) => (await openFiles()).readAttached(grantId));
}

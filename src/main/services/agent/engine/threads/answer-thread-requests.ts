/*
 * Registers one handler per conversation channel and opens nothing until a request arrives.
 * Reading goes mostly through the conversation list and history, built over the engine's memory,
 * while changes go through the engine itself. Several helper modules are imported inside the
 * handlers, so they load with the first request that needs them.
 */
import { AgentIpcChannel } from "../../../../../../shared/channels/agent.ts";
import type { AgentSubSystem } from "../../agent-subsystem.ts";
import { getActiveVaultId } from "../../chat-entry/ensure-vault-context.ts";

/** Lets the window list, read and change conversations. Who names no vault means the one that the user works in. */
export function answerThreadRequests(agents: Pick<AgentSubSystem, "onIpcEvent" | "engine">): void {
  // Awaited anew in each handler, so no handler holds on to an engine from an earlier request.
  const openEngine = async () => (await agents.engine.open()).engine;
  // Builds the readers for each request; the import is loaded once and then comes from the module
  // cache.
  const open = async () => {
    const { openConversations } = await import("./open-conversations.ts");
    return openConversations(await agents.engine.openMemory());
  };
  // The vault is written after the spread, so it replaces an empty one in the request. An empty id
  // counts as none, and where no vault is active either, the handlers get "".
  const inVault = async <Request extends { readonly vaultId?: string | undefined }>(request: Request) => ({
    ...request,
    vaultId: request.vaultId || (await getActiveVaultId()) || "",
  });
  agents.onIpcEvent(AgentIpcChannel.LIST_THREADS, async (request) =>
    (await open()).list.listThreadsForVault(await inVault(request)),
  );
  agents.onIpcEvent(AgentIpcChannel.FIND_SAID, async (request) =>
    (await open()).list.findSaid(await inVault(request)),
  );
  // The vault is passed on as it came, even when undefined; the active one isn't filled in here.
  agents.onIpcEvent(AgentIpcChannel.GET_THREAD, async ({ threadId, vaultId }) =>
    (await open()).list.getThread(threadId, vaultId),
  );
  agents.onIpcEvent(AgentIpcChannel.CREATE_THREAD, async (request) =>
    (await openEngine()).createThread(await inVault(request)),
  );
  agents.onIpcEvent(AgentIpcChannel.UPDATE_THREAD, async (request) =>
    (await openEngine()).updateThread(request),
  );
  agents.onIpcEvent(AgentIpcChannel.DELETE_THREADS, async ({ threadIds }) =>
    (await openEngine()).deleteThreads(threadIds),
  );
  // Works on the memory alone and doesn't open the engine through `openEngine`.
  agents.onIpcEvent(AgentIpcChannel.PREVIEW_THREAD_DELETION, async ({ threadIds }) => {
    const { previewThreadDeletion } = await import("./preview-thread-deletion.ts");
    return previewThreadDeletion(await agents.engine.openMemory(), threadIds);
  });
  agents.onIpcEvent(AgentIpcChannel.BRANCH_THREAD, async (request) =>
    (await openEngine()).branchThread(request),
  );
  agents.onIpcEvent(AgentIpcChannel.FORK_THREAD, async (request) => (await openEngine()).forkThread(request));
  agents.onIpcEvent(AgentIpcChannel.PREVIEW_FORK, async (request) =>
    (await openEngine()).previewFork(request),
  );
  agents.onIpcEvent(AgentIpcChannel.GET_HISTORY, async (request) =>
    (await open()).history.getHistory(request),
  );
  agents.onIpcEvent(AgentIpcChannel.GET_TOOL_RESULTS, async ({ executionId }) =>
    (await openEngine()).getToolResults(executionId),
  );
  // The attachment code gets the engine as its second argument, so this request needs both the
  // lazy import and an open engine.
  agents.onIpcEvent(AgentIpcChannel.FIND_UNREADABLE_BLOCKS, async (request) => {
    const { findUnreadableBlocks } = await import("../../attachments/resolution/find-unreadable-blocks.ts");
    return { blockIds: await findUnreadableBlocks(request, await openEngine()) };
  });
  // The request itself may be missing, in which case `includeModels` is undefined and the engine's
  // own default applies.
  agents.onIpcEvent(AgentIpcChannel.GET_PROVIDERS, async (request) =>
    (await openEngine()).getProviders(request?.includeModels),
  );
}

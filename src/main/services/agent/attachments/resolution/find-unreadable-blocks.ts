import type { FindUnreadableBlocksRequest } from "../../../../../../shared/agent/agent-requests.ts";
import { resolveRuntimeScopeAuthority } from "../../engine/chat/resolve-runtime-scope-authority.ts";
import type { ThreadAuthority } from "../../engine/thread-authority.ts";
import { AttachmentGrantError } from "../../memory/attachments/attachment-grant-error.ts";
import { admitSource, type SourceToGrant } from "../../memory/attachments/attachment-scope.ts";
import { BlockResolver } from "../processing/block-resolver.ts";

type Threads = Pick<
  ThreadAuthority,
  "requireThreadAgentBinding" | "resolveAgentProjectId" | "getParsedThreadScopeLock"
>;

/** Of the blocks that are to go with a message, those that would be refused when it arrives. Limits nothing yet. */
export async function findUnreadableBlocks(
  { threadId = "", agentId, vaultId, scopeParams, blockIds }: FindUnreadableBlocksRequest,
  threads: Threads,
): Promise<string[]> {
  const { creatorAgentId = agentId } = threadId ? await threads.requireThreadAgentBinding(threadId) : {};
  const scope = await resolveRuntimeScopeAuthority(
    { threadId, agentId: creatorAgentId ?? "", vaultId, requestedScopeParams: scopeParams },
    threads,
  );
  const { scopeAuthority, scopeParams: effectiveScopeParams } = scope;
  const { timeRange, projectId = null } = effectiveScopeParams;
  const blocks = new BlockResolver();
  return blockIds.filter((blockId) => {
    const owner = blocks.findOwner(blockId, vaultId, timeRange);
    const source = { scopeAuthority, effectiveScopeParams, vaultId, sourceKind: "block" } as const;
    return !owner || !isAdmitted({ ...source, owner: { ...owner, projectId } });
  });
}

function isAdmitted(source: SourceToGrant): boolean {
  try {
    admitSource(source);
    return true;
  } catch (error) {
    if (error instanceof AttachmentGrantError) return false;
    throw error;
  }
}

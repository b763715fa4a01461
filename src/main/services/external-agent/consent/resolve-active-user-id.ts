import type { ExecutionContext } from "../../../database/context/execution-context.ts";

export interface ActiveUserSource {
  getActiveUserContext(vaultId?: string): Promise<Pick<ExecutionContext, "actorId">>;
}

/** Nobody agrees to anything, or has it done, in the name of somebody else. */
export async function resolveActiveUserId(
  contextService: ActiveUserSource,
  { vaultId, userId }: { readonly vaultId: string; readonly userId?: string | undefined },
): Promise<string> {
  const { actorId } = await contextService.getActiveUserContext(vaultId);
  if (userId && userId !== actorId) throw new Error("Only the active user can do this");
  return actorId;
}

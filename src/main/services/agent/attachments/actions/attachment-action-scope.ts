import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import { isVaultAllowed } from "../../../../database/context/is-vault-allowed.ts";
import type { ActionInvocationContext } from "../../../action-registry/action-definition.ts";
import { type ScopeParams, toScopeParams } from "../../memory/scope/scope-params.ts";
import type { RunScope } from "./run-scopes.ts";

export interface AttachmentActionScope {
  readonly vaultId: string;
  readonly threadId: string;
  readonly projectId: string | null;
  readonly effectiveScopeParams: ScopeParams;
}

/** Where an action may attach something: nowhere but in the caller's own conversation. */
export function resolveAttachmentActionScope(
  requestedThreadId: string | undefined,
  { ctx, surface }: Pick<ActionInvocationContext, "ctx" | "surface">,
  run: RunScope | undefined,
): AttachmentActionScope {
  const { allowedVaults, datastoreScope } = ctx.capabilities.data;
  const ownThreadId = datastoreScope?.threadId ?? run?.threadId;
  const threadId = requestedThreadId ?? ownThreadId;
  if (!threadId) throw new Error("Attachment action requires a thread");
  // AI programs outside come as the user, but have no part in the conversations.
  if (threadId !== ownThreadId && (ownThreadId || surface === "mcp")) {
    throw new Error("Attachment action cannot target a different thread");
  }
  const firstAllowed = allowedVaults.find((id) => id !== "*");
  const vaultId = datastoreScope?.vaultId ?? ctx.environment.activeVaultId ?? firstAllowed;
  if (!vaultId) throw new Error("Attachment action requires an active vault");
  if (!isVaultAllowed(vaultId, allowedVaults)) {
    throw new Error("Attachment action requires an accessible vault");
  }
  return {
    vaultId,
    threadId,
    projectId: datastoreScope?.projectId ?? null,
    effectiveScopeParams: datastoreScope ? toScopeParams(datastoreScope) : {},
  };
}

/** Takes the caller's word for where a block lies. It is looked up when the block is sent with a message. */
export function checkBlockDatastoreScope(
  datastoreScope: DatastoreScope | undefined,
  datastoreId: string | number | undefined,
): void {
  if (!datastoreScope) return;
  if (datastoreId === undefined) {
    throw new Error("Attachment action requires block datastore metadata under scoped authority");
  }
  if (!datastoreScope.datastoreIds.includes(String(datastoreId))) {
    throw new Error("Attachment action block datastore is outside active scope");
  }
}

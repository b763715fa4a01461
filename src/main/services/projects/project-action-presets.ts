import { z } from "zod";
import { MCP_READ_PRESET, MCP_WRITE_PRESET } from "../../../../shared/actions/capability-presets.ts";
import type { Refusal } from "../../../../shared/projects/project-record.ts";
import { toVaultId } from "../../database/vault-names.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";

// What the actions of projects have in common.

const PROJECT_ACTION = { domain: "project", vaultScoped: true } as const;

export const PROJECT_READ = { ...MCP_READ_PRESET, ...PROJECT_ACTION, tags: ["project", "read"] } as const;

/** Nobody but a person changes anything alone. */
export const PROJECT_CHANGE = {
  ...MCP_WRITE_PRESET,
  ...PROJECT_ACTION,
  tags: ["project", "write"],
  hitl: { agent: "required", plugin: "required" },
} as const;

export const OutcomeSchema = z.object({ success: z.boolean(), error: z.string().optional() });

export const REFUSED: Refusal = { success: false, error: "The vault is closed to the caller" };

export function mayEnter(
  { vaultId }: { readonly vaultId: string },
  invocation: ActionInvocationContext,
): boolean {
  return checkActionVaultAccess(toVaultId(vaultId), invocation).allowed;
}

import { z } from "zod";
import { MCP_READ_PRESET, MCP_WRITE_PRESET } from "../../../../shared/actions/capability-presets.ts";
import type { Refusal } from "../../../../shared/projects/project-record.ts";
import type { OfProject } from "../../../../shared/projects/project-requests.ts";
import { parseProjectAgentId } from "../../database/context/project-agent-id.ts";
import { toVaultId } from "../../database/vault-names.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";
import { thereIsNo } from "../action-registry/there-is-no.ts";
import { readingScopeOf } from "../reading-scope/reading-scope.ts";
import type { ProjectService } from "./project-service.ts";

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

/** The project for which the calling agent works, if it is one of the vault. */
export function findOwnProject(
  input: { readonly vaultId: string },
  invocation: ActionInvocationContext,
): number | undefined {
  const own = parseProjectAgentId(invocation.ctx.actorId);
  return mayEnter(input, invocation) && own?.vaultId === toVaultId(input.vaultId) ? own.projectId : undefined;
}

/** What the user keeps away from the AI, or the caller from its work, looks as if it didn't exist. */
export async function requireReach(
  service: Pick<ProjectService, "isVisible">,
  { vaultId, projectId }: OfProject,
  invocation: ActionInvocationContext,
): Promise<void> {
  const reader = readingScopeOf(invocation, vaultId);
  const isThere = mayEnter({ vaultId }, invocation) && (await service.isVisible(vaultId, projectId, reader));
  if (!isThere) throw thereIsNo("project", projectId);
}

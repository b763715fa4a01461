import { z } from "zod";
import { MCP_DESTRUCTIVE_PRESET, MCP_WRITE_PRESET } from "../../../../shared/actions/capability-presets.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { isVaultAllowed } from "../../database/context/is-vault-allowed.ts";
import type { VaultService } from "../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { actsForAnAgent } from "../action-registry/gates/acts-for-an-agent.ts";
import {
  type CreateVaultRequest,
  CreateVaultRequestSchema,
  type DeleteVaultRequest,
  DeleteVaultRequestSchema,
  type SetActiveVaultRequest,
  SetActiveVaultRequestSchema,
  type UpdateVaultPathRequest,
  UpdateVaultPathRequestSchema,
  type VaultActivation,
  VaultActivationSchema,
  type VaultChange,
  VaultChangeSchema,
  type VaultDeletion,
  VaultDeletionSchema,
} from "./vault-channel-config.ts";

export interface VaultHandlers {
  handleCreateVault(request: CreateVaultRequest): Promise<VaultChange>;
  handleDeleteVault(request: DeleteVaultRequest): Promise<VaultDeletion>;
  handleSetActiveVault(request: SetActiveVaultRequest): Promise<VaultActivation>;
  handleUpdateVaultDataPath(request: UpdateVaultPathRequest): Promise<VaultChange>;
}

type VaultManagementActions = [
  ActionDefinition<NewVault, VaultChange>,
  ActionDefinition<DeleteVaultRequest, VaultDeletion>,
  ActionDefinition<SetActiveVaultRequest, VaultActivation>,
  ActionDefinition<UpdateVaultPathRequest, VaultChange>,
];

/** Callers may still name the user, whom models and programs outside neither know nor are asked for. */
const NewVaultSchema = CreateVaultRequestSchema.omit({ userId: true }).loose();
type NewVault = z.infer<typeof NewVaultSchema>;

const MANAGEMENT = { domain: "vault", hitl: { agent: "required" }, longRunning: false } as const;

/** The requests that change vaults, offered as actions to whoever may enter the vault in question. */
export function buildVaultManagementActions(handlers: VaultHandlers): VaultManagementActions {
  return [
    {
      ...MANAGEMENT,
      id: "vault.create",
      name: "Create Vault",
      description: "Create a new vault for storing blocks and knowledge",
      forPeople: { purpose: "Make a new, empty vault", deed: "Vault created" },
      inputSchema: NewVaultSchema,
      outputSchema: VaultChangeSchema,
      execute: async (input, { ctx }) => {
        const request = CreateVaultRequestSchema.safeParse({ userId: userBehind(ctx), ...input });
        return request.success
          ? handlers.handleCreateVault(request.data)
          : { success: false, error: "Only a user can own a vault" };
      },
      vaultScoped: false,
      tags: ["vault-management"],
      ...MCP_WRITE_PRESET,
    },
    {
      ...MANAGEMENT,
      id: "vault.delete",
      name: "Delete Vault",
      description: "Permanently delete a vault and optionally its associated files",
      forPeople: {
        purpose: "Delete a vault for good, and its files with it if that is wanted",
        deed: "Vault deleted",
      },
      inputSchema: DeleteVaultRequestSchema,
      outputSchema: VaultDeletionSchema,
      execute: async (input, invocation) =>
        mayChange(input.vaultId, invocation)
          ? handlers.handleDeleteVault(input)
          : {
              success: false,
              error: notFound(input.vaultId),
              newActiveVaultId: invocation.ctx.environment.activeVaultId ?? null,
            },
      vaultScoped: true,
      tags: ["vault-management", "destructive"],
      ...MCP_DESTRUCTIVE_PRESET,
    },
    {
      ...MANAGEMENT,
      id: "vault.setActive",
      name: "Set Active Vault",
      description: "Switch the active vault context to the specified vault",
      forPeople: { name: "Switch to another vault", purpose: "Open another vault instead of this one" },
      inputSchema: SetActiveVaultRequestSchema,
      outputSchema: VaultActivationSchema,
      execute: async (input, { ctx }) =>
        mayEnter(input.vaultId, ctx)
          ? handlers.handleSetActiveVault(input)
          : { success: false, error: "not-found", details: { message: notFound(input.vaultId) } },
      vaultScoped: false,
      tags: ["vault-management"],
      ...MCP_WRITE_PRESET,
    },
    {
      ...MANAGEMENT,
      id: "vault.updateDataPath",
      name: "Update Vault Data Path",
      description: "Relocate or re-point a vault's data directory to a new path",
      forPeople: {
        name: "Move a vault to another folder",
        purpose: "Keep the files of a vault in another folder from now on",
        deed: "Moved to another folder",
      },
      inputSchema: UpdateVaultPathRequestSchema,
      outputSchema: VaultChangeSchema,
      execute: async (input, invocation) =>
        mayChange(input.vaultId, invocation)
          ? handlers.handleUpdateVaultDataPath(input)
          : { success: false, error: notFound(input.vaultId) },
      vaultScoped: true,
      tags: ["vault-management"],
      ...MCP_WRITE_PRESET,
    },
  ];
}

const VaultOutputSchema = z.object({
  id: z.string(),
  name: z.string(),
  createdAt: z.number(),
  updatedAt: z.number(),
  lastAccessedAt: z.number().optional(),
  isActive: z.boolean(),
});
type VaultOutput = z.infer<typeof VaultOutputSchema>;

const ActiveVaultOutputSchema = z.object({
  vault: VaultOutputSchema.nullable(),
  reason: z.enum(["none", "forbidden"]).optional(),
});
type ActiveVaultOutput = z.infer<typeof ActiveVaultOutputSchema>;

const VaultListOutputSchema = z.object({ vaults: z.array(VaultOutputSchema) });

const IDENTITY = {
  domain: "vault",
  tier: ["free"],
  sideEffectClass: "read",
  trustLevel: "sandboxed",
  vaultScoped: false,
  tags: ["vault", "identity", "read"],
  inputSchema: z.unknown(),
} as const;

type VaultIdentityActions = [
  ActionDefinition<unknown, ActiveVaultOutput>,
  ActionDefinition<unknown, z.infer<typeof VaultListOutputSchema>>,
];

/** Tells callers which vault they work in and which others there are. Places on the disk stay untold. */
export function buildVaultIdentityActions({
  vaultService,
}: {
  readonly vaultService: Pick<VaultService, "getUserVaults" | "getVaultInfo">;
}): VaultIdentityActions {
  const describe = async (
    vaultId: string,
    { ctx, logger }: ActionInvocationContext,
  ): Promise<VaultOutput | null> => {
    try {
      const { id, name, createdAt, updatedAt, lastAccessedAt } = await vaultService.getVaultInfo(vaultId);
      const isActive = id === ctx.environment.activeVaultId;
      return { id, name, createdAt, updatedAt, lastAccessedAt, isActive };
    } catch (error) {
      logger.warn("Could not read a vault's information", { vaultId, error: messageOf(error) });
      return null;
    }
  };
  return [
    {
      ...IDENTITY,
      id: "vault.getActive",
      name: "Get Active Vault",
      description:
        "Return the currently active vault for this session, or null when no vault is accessible to the caller. " +
        "On the MCP surface the response collapses to the bare `{ vault: null }` shape for both " +
        '"no active vault" and "active vault outside the caller\'s allowed scope" so the response cannot be ' +
        "used as an existence oracle. On in-app / cli / internal surfaces the response includes a `reason` " +
        "discriminator (`'none' | 'forbidden'`) so callers can compose differentiated UX.",
      forPeople: { purpose: "See which vault is open" },
      surfaces: ["in-app", "mcp", "cli", "internal"],
      outputSchema: ActiveVaultOutputSchema,
      async execute(_input, invocation) {
        const { ctx, surface } = invocation;
        const none = (reason: "none" | "forbidden") =>
          surface === "mcp" ? { vault: null } : { vault: null, reason };
        const { activeVaultId } = ctx.environment;
        if (!userBehind(ctx) || !activeVaultId) return none("none");
        if (!mayEnter(activeVaultId, ctx)) return none("forbidden");
        const vault = await describe(activeVaultId, invocation);
        return vault ? { vault } : none("none");
      },
    },
    {
      ...IDENTITY,
      id: "vault.list",
      name: "List Vaults",
      description:
        "Enumerate the user's vaults visible under the active capability scope, each tagged with `isActive`. " +
        "Non-active entries are display-only — surface them to the user, do not invoke other tools against them. " +
        "Not exposed on MCP; future configurability work may whitelist that surface per-installation.",
      forPeople: { purpose: "List your vaults" },
      surfaces: ["in-app", "cli", "internal"],
      isQuery: true,
      outputSchema: VaultListOutputSchema,
      async execute(_input, invocation) {
        const userId = userBehind(invocation.ctx);
        if (!userId) return { vaults: [] };
        const visible = (await vaultService.getUserVaults(userId)).filter(({ id }) =>
          mayEnter(id, invocation.ctx),
        );
        const vaults = await Promise.all(visible.map(({ id }) => describe(id, invocation)));
        return { vaults: vaults.filter((vault) => vault !== null) };
      },
    },
  ];
}

function userBehind({ type, actorId, agent }: ExecutionContext): string | undefined {
  return type === "user" ? actorId : agent?.parentUserId;
}

function mayEnter(vaultId: string, { capabilities }: ExecutionContext): boolean {
  return isVaultAllowed(vaultId, capabilities.data.allowedVaults);
}

/** The registry has only checked the active vault. Agents may change no other one. */
function mayChange(vaultId: string, { ctx, surface }: ActionInvocationContext): boolean {
  if (!mayEnter(vaultId, ctx)) return false;
  return vaultId === ctx.environment.activeVaultId || !actsForAnAgent(ctx.type, surface);
}

// In the same words for vaults that exist, so that nobody learns of them.
function notFound(vaultId: string): string {
  return `Vault not found: ${vaultId}`;
}

import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../shared/actions/capability-presets.ts";
import {
  type InboxConfig,
  InboxConfigPatchSchema,
  InboxConfigSchema,
} from "../../../../shared/inbox/inbox-config.ts";
import { type InboxStatus, InboxStatusSchema } from "../../../../shared/inbox/inbox-status.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../action-registry/check-action-vault-access.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { keepWhatCallerMayKnow } from "../reading-scope/may-know-datastore.ts";
import type { InboxManager } from "./inbox-manager.ts";

export type InboxOperations = Pick<
  InboxManager,
  "getConfig" | "getStatus" | "setConfig" | "retry" | "dismiss"
>;

const COMMON = { domain: "inbox", vaultScoped: false } as const;
const READ = { ...MCP_READ_PRESET, ...COMMON } as const;
/** For the user in the window alone. */
const WRITE = {
  ...COMMON,
  surfaces: ["in-app", "internal"],
  agentExposable: false,
  tier: ["free"],
  sideEffectClass: "write",
  trustLevel: "sandboxed",
} as const;

/** To follow another folder, what goes on in the one before has to end first. */
const SWITCH_TIMEOUT_MS = 10 * 60_000;

const VaultSchema = z.object({ vaultId: z.string().min(1) });
const RowSchema = VaultSchema.extend({ rowId: z.int() });
const ConfigSchema = z.object({ config: InboxConfigSchema.nullable() });

export const UNKNOWN_INBOX: { readonly config: InboxConfig | null; readonly status: InboxStatus } = {
  config: null,
  status: {
    enabled: false,
    isWatching: false,
    isUnreported: false,
    folderPath: null,
    hasOwnFolder: true,
    problem: null,
    entries: [],
    counts: { pending: 0, imported: 0, duplicate: 0, unsupported: 0, failed: 0 },
  },
};

export function createInboxActions(operations: InboxOperations): ActionDefinition[] {
  return [
    defineAction({
      ...READ,
      id: "inbox.getConfig",
      name: "Get Inbox Config",
      description:
        "Tell whether a vault imports by itself what is put into its inbox folder, and which folder that is",
      tags: ["inbox", "config", "read"],
      inputSchema: VaultSchema,
      outputSchema: ConfigSchema,
      execute: async ({ vaultId }, invocation) =>
        mayRead(vaultId, invocation) ? operations.getConfig(vaultId) : { config: UNKNOWN_INBOX.config },
    }),
    defineAction({
      ...READ,
      id: "inbox.getStatus",
      name: "Get Inbox Status",
      description: "Tell what came into a vault's inbox folder, and how much could not be imported",
      tags: ["inbox", "status", "read"],
      inputSchema: VaultSchema,
      outputSchema: InboxStatusSchema,
      execute: async ({ vaultId }, invocation) => {
        if (!mayRead(vaultId, invocation)) return UNKNOWN_INBOX.status;
        const status = await operations.getStatus(vaultId);
        return { ...status, entries: await keepWhatCallerMayKnow(status.entries, vaultId, invocation) };
      },
    }),
    defineAction({
      ...WRITE,
      id: "inbox.setConfig",
      name: "Set Inbox Config",
      description: "Switch a vault's inbox on or off, or give it another folder",
      tags: ["inbox", "config", "write"],
      timeoutMs: SWITCH_TIMEOUT_MS,
      inputSchema: VaultSchema.extend(InboxConfigPatchSchema.shape),
      outputSchema: z.object({ config: InboxConfigSchema }),
      execute: async ({ vaultId, ...patch }) => ({ config: await operations.setConfig(vaultId, patch) }),
    }),
    defineAction({
      ...WRITE,
      id: "inbox.retry",
      name: "Retry Inbox Import",
      description: "Import a file of the inbox again whose import has failed",
      tags: ["inbox", "recovery", "write"],
      inputSchema: RowSchema,
      outputSchema: z.object({ retried: z.boolean() }),
      execute: ({ vaultId, rowId }) => operations.retry(vaultId, rowId),
    }),
    defineAction({
      ...WRITE,
      id: "inbox.dismiss",
      name: "Dismiss Inbox Artifact",
      description: "Say no more of a file in the inbox that can't be imported",
      tags: ["inbox", "triage", "write"],
      inputSchema: RowSchema.extend({ withAlike: z.boolean().optional() }),
      outputSchema: z.object({ dismissed: z.boolean() }),
      execute: ({ vaultId, rowId, withAlike }) => operations.dismiss(vaultId, rowId, withAlike),
    }),
  ];
}

const mayRead = (vaultId: string, invocation: ActionInvocationContext): boolean =>
  checkActionVaultAccess(vaultId, invocation).allowed;

/*
 * Defines the attach.block action, which records a grant for a block and returns a reference that
 * a message can carry. The conversation and the datastore are checked first, then the grant is
 * created, and the answer is put together from the grant and the input. The block itself is not
 * loaded here, so a successful answer does not show that it exists.
 */
import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../../shared/actions/capability-presets.ts";
import { AttachmentRefSchema } from "../../../../../../shared/agent/attachment-ref.ts";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import { defineAction } from "../../../action-registry/define-action.ts";
import { AttachmentGrantSchema } from "../../memory/attachments/attachment-grant.ts";
import { buildScopeAuthority } from "../../memory/scope/build-scope-authority.ts";
import type { AttachmentActionDeps } from "./attachment-action-deps.ts";
import { checkBlockDatastoreScope, resolveAttachmentActionScope } from "./attachment-action-scope.ts";

/**
 * Ids may be text or whole numbers, but not empty text. The datastore check compares them as
 * strings, so 7 and "7" count as the same datastore.
 */
const IdSchema = z.union([z.string().min(1), z.int()]);

const InputSchema = z.object({
  threadId: z.string().min(1).optional().describe("The conversation. That of the run unless it is named"),
  blockId: IdSchema,
  datastoreId: IdSchema.optional().describe("The block's datastore. Needed where only some may be read"),
  includeText: z.boolean().optional(),
  includeMetadata: z.boolean().optional(),
  summarize: z.boolean().optional(),
  maxTokens: z.int().positive().optional(),
  display: z.string().optional(),
});

const OutputSchema = z.object({
  /** Ready to be sent with a message. */
  attachmentRef: AttachmentRefSchema,
  grant: AttachmentGrantSchema.pick({ grantId: true, allowedOps: true, createdAt: true }),
  workspace: z.null(),
  scope: z.object({ vaultId: z.string(), threadId: z.string(), projectId: z.string().nullable() }),
});

export function createAttachBlockAction({ openServices, runScopes }: AttachmentActionDeps): ActionDefinition {
  return defineAction({
    ...MCP_READ_PRESET,
    id: "attach.block",
    name: "Attach Block",
    description:
      "Create a scoped attachment reference for an existing block of the vault in the current thread",
    domain: "attach",
    inputSchema: InputSchema,
    outputSchema: OutputSchema,
    vaultScoped: true,
    longRunning: false,
    idempotent: false,
    dataScope: { kind: "custom" },
    tags: ["agent", "attachment", "block", "read"],
    execute: async (input, invocation) => {
      const { ctx } = invocation;
      const { datastoreScope } = ctx.capabilities.data;
      // The run supplies the conversation if the caller's datastore scope names none.
      const run = runScopes.find(invocation);
      const scope = resolveAttachmentActionScope(input.threadId, invocation, run);
      const { vaultId, threadId, projectId, effectiveScopeParams } = scope;
      const { blockId, datastoreId, includeText = true, includeMetadata = false } = input;
      // Does nothing for a caller without a datastore scope. With one, a missing or foreign
      // datastoreId throws.
      checkBlockDatastoreScope(datastoreScope, datastoreId);
      // Comes after both checks, so a refused request neither opens the databases nor leaves a
      // grant behind.
      const { grantService } = await openServices();
      // The grant covers the block, its place and the caller's scope. How the block is to be
      // shown, such as includeText or maxTokens, goes only into the reference below.
      const { grantId, allowedOps, createdAt } = await grantService.createGrant({
        vaultId,
        threadId,
        projectId,
        actorId: ctx.actorId,
        actorType: ctx.type,
        sourceKind: "block",
        custodyTier: "reference_only",
        sourceRef: { type: "block", blockId, datastoreId, actionId: "attach.block" },
        owner: { vaultId, projectId, datastoreId: datastoreId ?? null },
        allowedOps: ["resolve", "process", "read", "revoke"],
        runtimeBackend: "internal",
        destination: "none",
        effectiveScopeParams,
        scopeAuthority: buildScopeAuthority({
          requestedScopeParams: effectiveScopeParams,
          effectiveScopeParams,
          ...(datastoreScope && { datastoreScope }),
        }),
      });
      // These have no defaults: what the caller left out stays undefined in the reference.
      const { summarize, maxTokens, display } = input;
      return {
        attachmentRef: {
          type: "block" as const,
          blockId,
          includeText,
          includeMetadata,
          summarize,
          maxTokens,
          display,
        },
        grant: { grantId, allowedOps, createdAt },
        workspace: null,
        scope: { vaultId, threadId, projectId },
      };
    },
    // The receipt notes only whether a datastore and a display text were given, not their values.
    // A datastoreId of 0 counts as present because it is compared with undefined, while an empty
    // display counts as absent. The defaults for includeText and includeMetadata repeat those in
    // execute and must change with them, or receipts would report options that were not used.
    sanitizeInputForReceipt: ({ threadId = null, blockId, datastoreId, display, ...options }) => ({
      threadId,
      blockId,
      datastoreIdPresent: datastoreId !== undefined,
      includeText: options.includeText ?? true,
      includeMetadata: options.includeMetadata ?? false,
      summarize: options.summarize ?? null,
      maxTokens: options.maxTokens ?? null,
      displayPresent: Boolean(display),
    }),
  });
}

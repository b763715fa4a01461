import { z } from "zod";
import { AttachmentRefSchema } from "../agent/attachment-ref.ts";
import { ChatScopeParamsSchema } from "../agent/stream-chat.ts";
import { ProviderKindSchema } from "./provider-instance.ts";

const Text = z.string().min(1);

export const ListInstancesSchema = z.object({ providerKind: ProviderKindSchema.optional() }).default({});
export const InstanceRequestSchema = z.object({ instanceId: Text });

/** One message of the user for a program outside. */
export const ExternalTurnStartRequestSchema = z.object({
  instanceId: Text,
  vaultId: Text,
  threadId: Text,
  message: z.string(),
  /** Of the words by which the user has agreed that the program reads what the conversation may. */
  consentVersion: Text,
  /** The active user unless somebody else is named. */
  userId: Text.optional(),
  /** Goes before the instance's own. */
  model: Text.optional(),
  attachmentRefs: z.array(AttachmentRefSchema).optional(),
  scopeParams: ChatScopeParamsSchema.optional(),
  /** Older callers name them here. */
  datastoreIds: z.array(z.union([z.string(), z.number()])).optional(),
  /** What a former answer gave: the message is refused when the conversation may read something else by now. */
  scopeLockHash: Text.optional(),
});
export type ExternalTurnStartRequest = Readonly<z.output<typeof ExternalTurnStartRequestSchema>>;

export const ExternalTurnAcknowledgmentSchema = z.object({
  accepted: z.boolean(),
  /** Names the run, for cancelling it. */
  taskId: z.string(),
  executionId: z.string(),
  threadId: z.string(),
  externalRuntimeInstanceId: z.string(),
  message: z.string().optional(),
});
export type ExternalTurnAcknowledgment = z.infer<typeof ExternalTurnAcknowledgmentSchema>;

export const CancelTurnSchema = z.object({ runId: Text, reason: z.string().optional() });

/** What the user agrees to, or no longer. */
export const ExternalConsentRequestSchema = z.object({
  externalRuntimeInstanceId: Text,
  vaultId: Text,
  threadId: Text,
  consentVersion: Text,
  userId: Text.optional(),
  providerKind: ProviderKindSchema.optional(),
  consentKind: z.enum(["data_egress", "local_runtime_trust"]).optional(),
  scope: z.enum(["thread", "vault_provider"]).optional(),
});
export type ExternalConsentRequest = Readonly<z.output<typeof ExternalConsentRequestSchema>>;

/*
 * Exposes the compaction of a conversation as a registered action. The schemas say what a request
 * may hold and what a result looks like. On execution the request goes, with the execution id, to
 * a compaction that is obtained through the given opener at that moment. What a receipt records of
 * the input passes through a separate filter, so that the user's own text stays out of it.
 */
import { z } from "zod";
import type { ActionDefinition } from "../../../../action-registry/action-definition.ts";
import { defineAction } from "../../../../action-registry/define-action.ts";
import { CommandArtifactSchema } from "./command-artifact.ts";
import type { ContextCompaction } from "./context-compaction.ts";

const InputSchema = z.object({
  threadId: z.string().min(1),
  activeVaultId: z.string().optional(),
  agentId: z.string().optional(),
  modelId: z.string().min(1).optional(),
  providerId: z.string().min(1).optional(),
  clientRequestId: z.string().optional(),
  unsupportedCustomText: z.string().optional(),
});

const OutputSchema = z.object({
  status: CommandArtifactSchema.shape.status,
  artifact: CommandArtifactSchema,
  warnings: z.array(z.string()),
  checkpoint: z
    .object({
      id: z.string(),
      status: z.enum(["pending", "ready", "superseded", "failed"]),
      coveredStartMessageId: z.string(),
      coveredEndMessageId: z.string(),
      coveredMessageCount: z.int(),
      tokenCount: z.int(),
      createdAt: z.string(),
      completedAt: z.string().nullable(),
    })
    .optional(),
});

/**
 * A request field reaches a receipt with its value when it is named here, so a new field of the
 * schema stays out until it is added. The compiler rejects a name that the schema lacks.
 */
const SHOWN_IN_RECEIPTS = [
  "threadId",
  "activeVaultId",
  "agentId",
  "modelId",
  "providerId",
  "clientRequestId",
] as const satisfies readonly (keyof z.output<typeof InputSchema>)[];

export function createCompactContextAction(
  openCompaction: () => Promise<Pick<ContextCompaction, "compactThreadContext">>,
): ActionDefinition {
  return defineAction({
    id: "agent.context.compact",
    name: "Compact Thread Context",
    description:
      "Summarize eligible older conversation context into a durable checkpoint while continuing the same thread",
    domain: "agent",
    inputSchema: InputSchema,
    outputSchema: OutputSchema,
    sideEffectClass: "write",
    surfaces: ["in-app"],
    agentExposable: false,
    vaultScoped: true,
    longRunning: true,
    idempotent: true,
    tags: ["ai", "context", "compact"],
    execute: async (request, invocation) =>
      (await openCompaction()).compactThreadContext(request, invocation.executionId, invocation),
    // Of the custom text there remain a flag and a length: two spaces give false and 2, since the
    // flag goes by the trimmed text and the length does not. Listed fields that are empty are
    // dropped.
    sanitizeInputForReceipt: ({ unsupportedCustomText = "", ...input }) => ({
      ...Object.fromEntries(SHOWN_IN_RECEIPTS.filter((key) => input[key]).map((key) => [key, input[key]])),
      unsupportedCustomTextPresent: unsupportedCustomText.trim() !== "",
      unsupportedCustomTextLength: unsupportedCustomText.length,
    }),
  });
}

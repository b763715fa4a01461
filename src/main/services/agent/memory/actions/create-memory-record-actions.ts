import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import { defineAction } from "../../../action-registry/define-action.ts";
import { ImpossibleCallError } from "../../../action-registry/impossible-call-error.ts";
import type { DurableMemoryStore } from "../records/durable-memory-store.ts";

const LONGEST_FACT_CHARACTERS = 2000;

const CategorySchema = z
  .enum(["preference", "project"])
  .describe("Whether it is about the user or about a project");
const FactSchema = z.object({ recordId: z.string(), category: z.string(), content: z.string() });

/** What the assistant is told to remember of a vault beyond a conversation. */
export function createMemoryRecordActions(
  openRecords: () => Promise<DurableMemoryStore>,
  /** Has what was deleted vanish from the files, too. */
  overwriteDeletedTexts: () => Promise<void>,
): ActionDefinition[] {
  const remember = defineAction({
    id: "memory.remember",
    name: "Remember a Fact",
    description: "Keep a fact about the user or a project for later conversations in this vault",
    forPeople: {
      purpose: "Keep a fact about you or a project in mind for later conversations in this vault",
      deed: "Remembered",
    },
    domain: "memory",
    inputSchema: z.object({
      category: CategorySchema,
      content: z.string().trim().min(1).max(LONGEST_FACT_CHARACTERS),
      confidence: z.number().min(0).max(1).default(1),
    }),
    outputSchema: z.object({ recordId: z.string() }),
    sideEffectClass: "write",
    hitl: { agent: "required", plugin: "required" },
    vaultScoped: true,
    tags: ["memory", "write"],
    execute: async (fact, { ctx, executionId }) => {
      const now = new Date().toISOString();
      const vaultId = ctx.environment.activeVaultId!;
      const records = await openRecords();
      // Who forgets a fact would otherwise leave its double behind.
      const known = (await records.getByCategory(fact.category, vaultId)).find(
        ({ content }) => content === fact.content,
      );
      const record = {
        ...fact,
        id: known?.id ?? randomUUID(),
        vaultId,
        structured: null,
        source: { actorType: ctx.type, actorId: ctx.actorId, executionId },
        createdAt: now,
        updatedAt: now,
        expiresAt: null,
      };
      await records.upsert(record);
      return { recordId: record.id };
    },
  });

  const list = defineAction({
    id: "memory.list",
    name: "List Remembered Facts",
    description: "Read the facts about the user and their projects that were kept for this vault",
    forPeople: { purpose: "Read what it has kept in mind about you and your projects" },
    domain: "memory",
    isQuery: true,
    inputSchema: z.object({ category: CategorySchema.optional() }),
    outputSchema: z.object({ facts: z.array(FactSchema) }),
    sideEffectClass: "read",
    idempotent: true,
    vaultScoped: true,
    dataScope: undefined,
    tags: ["memory", "read"],
    execute: async ({ category }, { ctx }) => {
      const records = await (await openRecords()).query({
        vaultId: ctx.environment.activeVaultId!,
        ...(category && { category }),
      });
      return { facts: records.map(({ id, category, content }) => ({ recordId: id, category, content })) };
    },
  });

  const forget = defineAction({
    id: "memory.forget",
    name: "Forget a Fact",
    description: "Delete a fact that was kept for this vault",
    forPeople: { deed: "Forgotten" },
    domain: "memory",
    inputSchema: z.object({ recordId: z.string() }),
    outputSchema: z.object({ wasKnown: z.boolean() }),
    sideEffectClass: "destructive",
    vaultScoped: true,
    tags: ["memory", "destructive"],
    execute: async ({ recordId }, { ctx }) => {
      const records = await openRecords();
      const wasKnown = (await records.get(recordId))?.vaultId === ctx.environment.activeVaultId;
      if (wasKnown) {
        await records.remove(recordId);
        await overwriteDeletedTexts();
      }
      return { wasKnown };
    },
    buildApprovalPayload: async ({ recordId }, { ctx }) => {
      const record = await (await openRecords()).get(recordId);
      const isOfVault = record?.vaultId === ctx.environment.activeVaultId;
      if (!record || !isOfVault) throw new ImpossibleCallError("There is no such fact in this vault");
      return { action: "Forget a fact", affects: record.content };
    },
  });

  return [remember, list, forget];
}

/*
 * Checks that a receipt gives counts without naming the conversation, and that counts which are
 * missing or unusable come out as zero.
 */
import { expect, it } from "vitest";
import type { BudgetProvenance } from "../../agent/memory/history/budget/context-budget.ts";
import { buildContextAssemblyReceipt, type ContextAssembly } from "./build-context-assembly-receipt.ts";

const ASSEMBLY: Omit<ContextAssembly, "status"> = {
  assemblyId: "assembly",
  threadId: "thread-7",
  vaultId: "vault-7",
  providerInstanceId: "mine",
  providerKind: "codex",
  provenance: {} as BudgetProvenance,
};

it("tells how much a program was told, but not of what", () => {
  const counts = { totalMessages: 9, historyTurnCount: 4, summaryCoveredMessageCount: 3 };
  const receipt = buildContextAssemblyReceipt({ ...ASSEMBLY, ...counts, status: "ok" });
  // 9 messages less 4 turns less 3 covered by the summary leaves 2; the token estimate was never
  // given and so is 0.
  expect(receipt.history).toMatchObject({ omittedCount: 2, tokenEstimate: 0 });
  expect(JSON.stringify(receipt)).not.toMatch(/thread-7|vault-7|mine/);
});

it("counts nothing as left out where nothing is known", () => {
  const counts = { totalMessages: Number.NaN, historyTurnCount: 2 };
  const { history } = buildContextAssemblyReceipt({ ...ASSEMBLY, ...counts, status: "fail-open" });
  // `NaN` becomes 0, and 0 - 2 would give -2, which is raised to 0.
  expect(history).toMatchObject({ totalMessages: 0, omittedCount: 0 });
});

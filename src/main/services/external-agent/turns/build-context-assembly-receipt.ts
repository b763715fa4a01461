/*
 * Turns what is known about the context given to a program into a receipt that can be kept without
 * the conversation's content. Thread, vault, provider instance and scope lock appear only as
 * digests, while the assembly id, provider kind, status and budget provenance pass through
 * unchanged. Counts all go through `toCount`, so the arithmetic on them never meets a missing or
 * broken number.
 */
import type { ProviderKind } from "../../../../../shared/external-agent/provider-instance.ts";
import { digestOf } from "../../agent/memory/digest.ts";
import type { BudgetProvenance } from "../../agent/memory/history/budget/context-budget.ts";

/** What a program was told of its conversation. */
export interface ContextAssembly {
  readonly assemblyId: string;
  readonly threadId: string;
  readonly vaultId: string;
  readonly providerInstanceId: string;
  readonly providerKind: ProviderKind;
  readonly scopeLockHash?: string | undefined;
  /** "fail-open" where the program got the message without anything said before. */
  readonly status: "ok" | "fail-open";
  readonly attachmentCount?: number | undefined;
  /**
   * This and the other optional counts read 0 in the receipt when absent, so unknown and none look
   * the same there.
   */
  readonly historyTurnCount?: number | undefined;
  readonly totalMessages?: number | undefined;
  readonly selectedTokenEstimate?: number | undefined;
  readonly summaryCheckpointSelectedCount?: number | undefined;
  readonly summaryCheckpointOmittedCount?: number | undefined;
  readonly summaryCoveredMessageCount?: number | undefined;
  readonly provenance: BudgetProvenance;
}

/**
 * Derived from the function, whose `as const` keeps values such as "external" and "omitted" as
 * literal types; changing the returned object changes this type too.
 */
export type ExternalContextAssemblyReceipt = ReturnType<typeof buildContextAssemblyReceipt>;

/** An account of it from which nothing can be told but numbers. */
export function buildContextAssemblyReceipt(assembly: ContextAssembly) {
  const { assemblyId, providerKind, status, provenance, scopeLockHash = "" } = assembly;
  const turnCount = toCount(assembly.historyTurnCount);
  const totalMessages = toCount(assembly.totalMessages);
  const coveredBySummaryCount = toCount(assembly.summaryCoveredMessageCount);
  return {
    assemblyId,
    runtime: "external",
    providerKind,
    threadIdHash: digestOf(assembly.threadId),
    vaultIdHash: digestOf(assembly.vaultId),
    providerInstanceIdHash: digestOf(assembly.providerInstanceId),
    status,
    history: {
      turnCount,
      totalMessages,
      coveredBySummaryCount,
      omittedCount: Math.max(totalMessages - turnCount - coveredBySummaryCount, 0),
      tokenEstimate: toCount(assembly.selectedTokenEstimate),
    },
    summaryCheckpoints: {
      selectedCount: toCount(assembly.summaryCheckpointSelectedCount),
      omittedCount: toCount(assembly.summaryCheckpointOmittedCount),
    },
    attachments: { count: toCount(assembly.attachmentCount) },
    budget: { provenance },
    scopeHash: digestOf(scopeLockHash),
    redaction: {
      historyMessageContent: "omitted",
      summaryCheckpointContent: "omitted",
      userMessageContent: "omitted",
      attachmentContent: "omitted",
      providerEndpoint: "omitted",
      providerSecrets: "omitted",
    },
  } as const;
}

/**
 * The default covers `undefined`, the finite check `NaN` and infinities, and the maximum negative
 * numbers: 2.6 gives 3, while -4 and `NaN` give 0.
 */
const toCount = (count = 0): number => (Number.isFinite(count) ? Math.max(Math.round(count), 0) : 0);

/*
 * Holds the data by which a turn of an outside program is handed over to be kept, and derives two
 * values from it. One is the outcome under which the run is recorded, the other is how long it
 * took. Both functions ask for just the fields they read, and neither changes anything.
 */
import type { MessageAttachment } from "../../../../../../shared/agent/message-attachment.ts";
import type { TurnPart } from "../../../../../../shared/agent/turn-parts.ts";
import type { RunOutcome } from "../../../receipts/build-run-receipt.ts";

/** What a program outside calls its own things. */
export interface ExternalVendorRefs {
  readonly vendorTurnId?: string | undefined;
  readonly vendorThreadId?: string | undefined;
  readonly vendorSessionHash?: string | undefined;
}

export interface ExternalRuntimeTool {
  /**
   * Pairs a call with its result in the journal step.
   */
  readonly toolCallId: string;
  readonly toolName: string;
  readonly vendorCallId?: string | undefined;
  readonly vendorItemId?: string | undefined;
  readonly vendorTurnId?: string | undefined;
  readonly status?: string | undefined;
  /**
   * Left out where the program doesn't say; that counts neither as success nor as failure.
   */
  readonly success?: boolean | undefined;
  readonly durationMs?: number | undefined;
  readonly error?: string | undefined;
  /** What it gave back, where somebody can read that. */
  readonly output?: unknown;
  /** Which sources the tool has shown. */
  readonly privateMeta?: unknown;
}

export interface ExternalRuntimeApproval {
  /**
   * The journal step files approvals by this id: where two share one, the later status replaces
   * the earlier, though the summary counts both.
   */
  readonly approvalId: string;
  readonly status: string;
  readonly vendorItemId?: string | undefined;
  readonly vendorTurnId?: string | undefined;
  readonly toolCallId?: string | undefined;
}

/** A turn that a program outside has answered in the assistant's place. Times are in epoch milliseconds. */
export interface ExternalRuntimeTurnPersistenceInput {
  /**
   * Goes into the conversation's metadata as lastExternalRunId. The journal takes executionId as
   * the run's id instead.
   */
  readonly runId: string;
  readonly executionId: string;
  readonly threadId: string;
  readonly vaultId: string;
  readonly providerKind: string;
  readonly externalRuntimeInstanceId: string;
  readonly model?: string | undefined;
  readonly userPrompt: string;
  /** What went with the question. */
  readonly attachments?: readonly MessageAttachment[] | undefined;
  /**
   * A missing text is treated as an empty one.
   */
  readonly assistantText?: string | undefined;
  readonly status: "completed" | "failed" | "cancelled";
  readonly terminalReason: string;
  readonly startedAt: number;
  readonly completedAt: number;
  readonly durationMs?: number | undefined;
  readonly scopeLockHash?: string | undefined;
  readonly vendorRefs?: ExternalVendorRefs | undefined;
  readonly tools: readonly ExternalRuntimeTool[];
  readonly approvals: readonly ExternalRuntimeApproval[];
  readonly warnings: readonly unknown[];
  readonly errors: readonly unknown[];
  /**
   * Missing or empty, the parts are built from the journal step instead.
   */
  readonly orderedParts?: readonly TurnPart[] | undefined;
}

/**
 * Compared letter by letter with the terminal reason of a failed turn.
 */
const REASONS_TO_GIVE_UP: readonly string[] = ["policy_blocked", "auth_required"];

/**
 * The status is asked before the reason, so a cancelled turn stays "cancelled" even if its reason
 * is "timed_out". A completed turn with one error gives "completed_with_fallback". A failed one
 * with "auth_required" gives "failed_permanent", and a reason that isn't known here gives
 * "failed_transient".
 */
export function mapExternalRuntimeOutcome({
  status,
  terminalReason,
  errors,
}: Pick<ExternalRuntimeTurnPersistenceInput, "status" | "terminalReason" | "errors">): RunOutcome {
  if (status === "completed") return errors.length > 0 ? "completed_with_fallback" : "completed";
  if (status === "cancelled") return "cancelled";
  if (terminalReason === "timed_out") return "timed_out";
  return REASONS_TO_GIVE_UP.includes(terminalReason) ? "failed_permanent" : "failed_transient";
}

/**
 * A reported duration wins, even 0. Without one, a start at 1000 and an end at 4500 give 3500.
 */
export function measureExternalRuntimeTurn({
  durationMs,
  startedAt,
  completedAt,
}: Pick<ExternalRuntimeTurnPersistenceInput, "durationMs" | "startedAt" | "completedAt">): number {
  return durationMs ?? completedAt - startedAt;
}

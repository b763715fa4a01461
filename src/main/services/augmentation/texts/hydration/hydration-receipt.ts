import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { canonicalJson } from "../../../agent/memory/canonical-json.ts";
import { digestOf } from "../../../agent/memory/digest.ts";
import type { ScopeAuthority } from "../../../agent/memory/scope/build-scope-authority.ts";

export type HydrationReason =
  | "scope-denied"
  | "max-blocks-exceeded"
  | "not-found"
  | "out-of-scope"
  | "content-budget-exhausted"
  | "content-trimmed"
  | "selected";

export interface HydrationOutcome {
  readonly actionId: string;
  readonly blockIds: readonly number[];
  readonly selected: readonly { readonly id: number; readonly content: string }[];
  readonly skippedCount: number;
  readonly reasons: readonly HydrationReason[];
  readonly scopeAuthority: Pick<ScopeAuthority, "decision" | "boundaryDimensions">;
}

export type HydrationReceipt = ReturnType<typeof buildHydrationReceipt>;

/** What was read for an action, and why no more, without any text or id. */
export function buildHydrationReceipt(outcome: HydrationOutcome) {
  const { actionId, blockIds, selected, skippedCount, reasons } = outcome;
  return {
    policyVersion: 1,
    actionId,
    inputBlockCount: blockIds.length,
    uniqueInputBlockCount: new Set(blockIds).size,
    selectedCount: selected.length,
    skippedCount,
    omittedCount: skippedCount,
    trimmedCount: reasons.filter((reason) => reason === "content-trimmed").length,
    tokenEstimate: selected.reduce((sum, { content }) => sum + estimateTokens(content), 0),
    selectedBlockIdsHash: digestOf(canonicalJson(selected.map(({ id }) => id))),
    decisionCounts: count(reasons),
    scope: describeScope(outcome.scopeAuthority),
    redaction: {
      rawBlockText: "omitted",
      rawBlockIds: "hashed",
      resourcePaths: "omitted",
      entityMetadataValues: "omitted",
    },
  } as const;
}

function count(reasons: readonly HydrationReason[]) {
  return [...new Set(reasons)]
    .sort()
    .map((reason) => ({ reason, count: reasons.filter((other) => other === reason).length }));
}

function describeScope({ decision, boundaryDimensions }: HydrationOutcome["scopeAuthority"]) {
  if (decision.status === "denied") {
    const reason = "outside-effective-authority";
    return { status: "denied", reason, boundaryDimensions: decision.deniedDimensions } as const;
  }
  const reason =
    decision.status === "narrowed" ? "narrowed-to-effective-authority" : "within-effective-authority";
  return { status: decision.status, reason, boundaryDimensions } as const;
}

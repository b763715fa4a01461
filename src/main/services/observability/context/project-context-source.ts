/*
 * Describes one source of a prompt by its type, counts, scope and a digest of its owners. Counts
 * are always present, while the other details are left out when the source has none. Only named
 * fields are copied, so new ones in a receipt do not show up until they are added here.
 */
import { createHash } from "node:crypto";
import type {
  ContextSource,
  ScopeOutcome,
} from "../../../../../shared/observability/thread-context-budget.ts";
import { isRecord, type PlainRecord, recordOf } from "../../../../../shared/values.ts";
import { numbersOf, onlyPresent, textOrUndefined } from "./read-fields.ts";
import { readScopeOutcome } from "./read-scope-outcome.ts";

const COUNTS = ["selectedCount", "omittedCount", "trimmedCount", "tokenEstimate"] as const;
const FACTS = ["projects", "preferences", "vaultLabels"] as const;
const HASH_CHARS = 12;

/** What one source has given to a prompt, without anything that it says. */
export function projectContextSource(source: PlainRecord): ContextSource {
  return {
    type: textOrUndefined(source.type) ?? "unknown",
    ...numbersOf(source, COUNTS),
    ...onlyPresent({
      scope: readSourceScope(source.scope),
      selectionReason: textOrUndefined(source.selectionReason) || undefined,
      ownerSummary: summarizeOwners(recordOf(source.scope).owners),
      factCounts: isRecord(source.factCounts) ? numbersOf(source.factCounts, FACTS) : undefined,
    }),
  };
}

/**
 * A nested decision goes before the scope's own status. If it has no status it gets "unknown",
 * because readScopeOutcome would otherwise drop its reason as well.
 */
function readSourceScope(scope: unknown): ScopeOutcome | undefined {
  const { decision } = recordOf(scope);
  if (!isRecord(decision)) return readScopeOutcome(scope);
  return readScopeOutcome({ ...decision, status: textOrUndefined(decision.status) ?? "unknown" });
}

/** Tells whether two sources have the same owners, and not who they are. */
function summarizeOwners(owners: unknown): ContextSource["ownerSummary"] {
  if (!Array.isArray(owners) || owners.length === 0) return undefined;
  // Sorting makes the hash independent of the order in which the owners were listed. Duplicates
  // are kept and raise the count.
  const names = owners
    .filter(isRecord)
    .map(({ vaultId, projectId }) => `${textOrUndefined(vaultId) ?? ""}::${textOrUndefined(projectId) ?? ""}`)
    .sort();
  // A list with no usable owner gives a count of 0 and no hash, while a missing or empty list
  // gives no summary at all.
  if (names.length === 0) return { count: 0 };
  const digest = createHash("sha256").update(names.join("\n")).digest("hex");
  // Twelve hex digits keep 48 bits of the digest.
  return { count: names.length, hash: digest.slice(0, HASH_CHARS) };
}

const STATUSES = ["approved", "denied", "pending", "not_required", "timed_out", "cancelled"] as const;

export type ApprovalStatus = (typeof STATUSES)[number];

const OTHER_WORDS: ReadonlyMap<unknown, ApprovalStatus> = new Map([
  ["timed-out", "timed_out"],
  ["canceled", "cancelled"],
  ["rejected", "denied"],
  ["deny", "denied"],
  ["approve", "approved"],
]);

/** Every program has its own words for it. Nothing for words that none of them uses. */
export function normalizeApprovalStatus(status: unknown): ApprovalStatus | undefined {
  return STATUSES.find((known) => known === status) ?? OTHER_WORDS.get(status);
}

/** Settings, counts, and what Codex notes to go on with a session later. */
const BOOKKEEPING_RECORDS: readonly string[] = ["turn_context", "compacted", "state", "world_state"];
const BOOKKEEPING_PAYLOADS: readonly string[] = [
  "token_count",
  "task_started",
  "task_complete",
  "turn_started",
  "turn_complete",
  "turn_aborted",
  "context_compacted",
  "thread_rolled_back",
  "thread_name_updated",
  "session_configured",
  "ghost_snapshot",
  "compaction",
  "compaction_summary",
];
/** Events that tell what no other record does. */
const OWN_EVENTS: readonly string[] = ["error", "warning"];

/** Whether a record belongs to the program and not to the conversation. */
export function isNonDialogueRecord(recordKind: string, payloadKind: string | undefined): boolean {
  return BOOKKEEPING_RECORDS.includes(recordKind) || BOOKKEEPING_PAYLOADS.includes(payloadKind ?? "");
}

/** Whether an event repeats what its log also tells as an item. Some logs hold only events. */
export function isEcho(recordKind: string, payloadKind: string | undefined): boolean {
  return recordKind === "event_msg" && !OWN_EVENTS.includes(payloadKind ?? "");
}

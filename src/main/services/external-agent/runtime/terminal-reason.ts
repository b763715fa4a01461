import { messageOf } from "../../../libs/message-of.ts";

/** Why a turn has ended. */
export type TerminalReason =
  "completed" | "cancelled" | "runtime_error" | "auth_required" | "timed_out" | "policy_blocked";

const SIGNS: readonly (readonly [TerminalReason, RegExp])[] = [
  ["policy_blocked", /policy/i],
  ["timed_out", /timed[ -]?out|timeout/i],
  ["auth_required", /auth(?!or)|authori[sz]|(?:log|sign)(?:ged|ed)?[ -]?in\b|api[ -]?key|\b401\b/i],
];

/** Programs tell what was wrong by their words alone. */
export function classifyRuntimeError(error: unknown): TerminalReason {
  const message = messageOf(error);
  return SIGNS.find(([, pattern]) => pattern.test(message))?.[0] ?? "runtime_error";
}

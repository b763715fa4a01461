/*
 * Turns the error of a failed turn into a diagnostic with the reason it ended and a masked
 * message. A missing login gets a fixed code and a next step; other reasons carry the caller's
 * code.
 */
import type { RuntimeDiagnostic } from "../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderKind } from "../../../../../shared/external-agent/provider-instance.ts";
import { maskSecrets } from "../../../libs/mask-secrets.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { classifyRuntimeError, type TerminalReason } from "./terminal-reason.ts";

export type RuntimeFailurePayload = RuntimeDiagnostic & { readonly terminalReason: TerminalReason };

/** What a turn that has failed tells. */
export function buildRuntimeFailurePayload(
  error: unknown,
  fallbackCode: string,
  providerKind: ProviderKind,
): RuntimeFailurePayload {
  const terminalReason = classifyRuntimeError(error);
  // Whoever refuses a key likes to repeat it.
  const detail = maskSecrets(messageOf(error));
  if (terminalReason !== "auth_required") {
    return { terminalReason, diagnosticCode: fallbackCode, recoverable: true, detail };
  }
  // The caller's fallback code isn't used here. For the kind "codex" the next action reads
  // "run_codex_login".
  return {
    terminalReason,
    diagnosticCode: "external_auth_required",
    recoverable: true,
    nextAction: `run_${providerKind}_login`,
    detail,
  };
}

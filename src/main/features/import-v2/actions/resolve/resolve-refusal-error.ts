import type { ActionSurface } from "../../../../../../shared/actions/action-capabilities.ts";
import type { ResolveRefusalReason } from "./resolve-result.ts";

export const RESOLVE_DENIED = "Block resolve denied";

/** The caller does not get the file. */
export class ResolveRefusalError extends Error {
  override readonly name = "ResolveRefusalError";
  readonly code: ResolveRefusalReason;

  constructor(message: string, code: ResolveRefusalReason) {
    super(message);
    this.code = code;
  }
}

/** Programs outside learn whether to try again later, but not what exists here, nor where it lies. */
export function toRefusalError(
  reason: ResolveRefusalReason,
  surface: ActionSurface | undefined,
  detail: string | undefined,
): ResolveRefusalError {
  if (surface !== "mcp") {
    return new ResolveRefusalError(detail ? `${reason}: ${detail}` : reason, reason);
  }
  const code = reason === "RATE_LIMIT_HIT" ? reason : "OUT_OF_SCOPE";
  return new ResolveRefusalError(`${RESOLVE_DENIED} (${code})`, code);
}

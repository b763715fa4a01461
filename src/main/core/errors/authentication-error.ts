/*
 * Carries the reason why authentication failed, and its getters sort that reason into signing in
 * again, missing configuration or denied permission. toJSON adds the reason to what the base class
 * writes.
 */
import { ServiceError, type ServiceErrorJson } from "./service-error.ts";

/**
 * The type below is built from this list, so a reason added here joins the type and also makes
 * needsReauth true.
 */
const REASONS_TO_SIGN_IN_AGAIN = [
  "not_authenticated",
  "expired",
  "invalid",
  "revoked",
  "refresh_failed",
  "token_unavailable",
] as const;

export type AuthenticationFailureReason =
  | (typeof REASONS_TO_SIGN_IN_AGAIN)[number]
  | "not_configured"
  | "permission_denied"
  /** The reason got lost on the way from another thread. */
  | "unknown";

export class AuthenticationError extends ServiceError {
  readonly code = "AUTH_ERROR";
  readonly isRetryable = false;
  readonly reason: AuthenticationFailureReason;

  constructor(message: string, reason: AuthenticationFailureReason, cause?: unknown) {
    super(message, cause);
    this.reason = reason;
  }

  get needsReauth(): boolean {
    return REASONS_TO_SIGN_IN_AGAIN.some((reason) => reason === this.reason);
  }

  get isConfigurationError(): boolean {
    return this.reason === "not_configured";
  }

  get isPermissionError(): boolean {
    return this.reason === "permission_denied";
  }

  override toJSON(): ServiceErrorJson {
    return { ...super.toJSON(), reason: this.reason };
  }
}

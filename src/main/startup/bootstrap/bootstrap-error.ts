/*
 * Gives failures of the infrastructure start one error class that carries a machine-readable code
 * beside the general startup details.
 */
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import { StartupError, type StartupErrorDetails } from "../pipeline/startup-error.ts";

export type BootstrapErrorCode =
  | "PATH_VALIDATION_FAILED"
  | "ACTORS_DB_CORRUPTED"
  | "ACTORS_DB_CONNECTION_FAILED"
  | "ACTORS_DB_MIGRATION_FAILED"
  | "ACTORS_DB_INITIALIZATION_FAILED"
  | "ACTORS_DB_NOT_CREATED"
  | "ACTORS_DB_EMPTY"
  | "VAULT_DIRECTORY_CREATION_FAILED"
  | "VAULT_DATABASE_DIRECTORY_CREATION_FAILED"
  | "BOOTSTRAP_ERROR";

type Details = Partial<Pick<StartupErrorDetails, "severity" | "userMessage" | "cause">>;

export class BootstrapError extends StartupError {
  override readonly name = "BootstrapError";
  readonly code: BootstrapErrorCode;

  /** Several lines tell first what failed, then its details. */
  constructor(message: string | readonly string[], code: BootstrapErrorCode, details: Details = {}) {
    // A lone string and a list of lines take the same way: "a" stays "a", ["a", "b"] becomes
    // "a\nb". The details are spread last, so a given severity replaces the recoverable default.
    super([message].flat().join("\n"), {
      stepId: "initialize-core",
      severity: ErrorSeverity.RECOVERABLE,
      ...details,
    });
    this.code = code;
  }
}

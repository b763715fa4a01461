import type { ParsePosition } from "./parse-position.ts";

export const ErrorSeverity = { FATAL: "fatal", ERROR: "error", WARNING: "warning", INFO: "info" } as const;
export type ErrorSeverity = (typeof ErrorSeverity)[keyof typeof ErrorSeverity];

export interface ErrorDefinition {
  readonly code: string;
  readonly category: "xml" | "structure" | "content" | "feature";
  readonly severity: ErrorSeverity;
  readonly message: string;
}

interface ErrorDetails {
  readonly position?: ParsePosition;
  readonly noteTitle?: string;
  readonly cause?: unknown;
  readonly context?: Readonly<Record<string, unknown>>;
}

/** Something wrong or worth telling in an export or in the body of a note. */
export interface ParseError extends ErrorDefinition, ErrorDetails {
  recovered?: boolean;
  recoveryAction?: "salvagedTree" | "plainTextFallback";
}

export function createParseError({
  definition,
  message = definition.message,
  ...details
}: ErrorDetails & { readonly definition: ErrorDefinition; readonly message?: string }): ParseError {
  return { ...definition, message, ...details };
}

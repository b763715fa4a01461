/*
 * Checks a value against a zod schema and returns the outcome instead of throwing when the value
 * doesn't fit. Callers look at success first, which tells the compiler whether data or error is
 * there.
 */
import type { z } from "zod";
import { EmailParserError } from "./email-parser-error.ts";

export interface ValidationOptions {
  /** What the value is checked for. */
  readonly context?: {
    readonly operation: string;
    readonly path?: readonly string[];
    readonly timestamp?: number;
    readonly metadata?: Readonly<Record<string, unknown>>;
  };
}

export type ValidationOutcome<Data> =
  | { readonly success: true; readonly data: Data }
  | { readonly success: false; readonly error: EmailParserError };

export function safeValidate<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
  { context }: ValidationOptions = {},
): ValidationOutcome<z.infer<Schema>> {
  const result = schema.safeParse(value);
  // Hands on what the schema made of the value, which can differ from the input if the schema has
  // defaults or transforms.
  if (result.success) return { success: true, data: result.data };
  // Goes before every issue, so two of them read "[parse] A; [parse] B" for the operation "parse".
  const prefix = context ? `[${context.operation}] ` : "";
  const message = result.error.issues.map((issue) => prefix + issue.message).join("; ");
  const error = new EmailParserError("validation_error", `Validation failed: ${message}`, {
    field: context?.path?.join(".") ?? "unknown",
    expected: schema.description ?? "unknown",
    value,
    context,
    originalError: result.error,
  });
  return { success: false, error };
}

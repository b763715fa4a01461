import type { ZodError } from "zod";

/** What is wrong with a record, one line for each field. */
export function schemaIssues(error: ZodError): string[] {
  return error.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);
}

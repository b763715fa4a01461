import { z } from "zod";
import { ImportTriggerSchema } from "./import-events.ts";

/** A request to start a first import once more that did not come to its end. */
export const RetryInterruptedRequestSchema = z.object({
  datastoreGuid: z.string().min(1),
  triggeredBy: ImportTriggerSchema.default("user"),
});
export type RetryInterruptedRequest = z.input<typeof RetryInterruptedRequestSchema>;

export type RetryRefusal =
  | "bad_request"
  | "not_found"
  | "not_interrupted"
  | "retry_exhausted"
  | "has_committed_blocks"
  | "staging_cleanup_failed"
  | "counter_write_failed"
  | "dispatch_failed";

export type RetryInterruptedImportResult =
  | { readonly ok: true; readonly importId: string }
  | { readonly ok: false; readonly reason: RetryRefusal; readonly message?: string };

import type { ExportStartRequest } from "../../../../../shared/exports/export-requests.ts";
import type { ExportCaller } from "../pipeline/export-input.ts";

/** A request together with who makes it, which nobody can claim in the request itself. */
export interface ExportOrder extends ExportStartRequest {
  /** The open one when it is missing. */
  readonly vaultId?: string | undefined;
  /** The window when it is missing. */
  readonly caller?: ExportCaller;
  readonly isIntoInbox?: boolean;
  /** How many of those that were chosen are gone. */
  readonly missingEntries?: number;
  readonly metadata?: { readonly triggeredBy?: string; readonly scheduleTaskId?: string | undefined };
}

import type { ExportOptions } from "../../../../../shared/exports/export-options.ts";
import type { ExportSelection } from "../../../../../shared/exports/export-selection.ts";

/** Who asked for an export. */
export interface ExportCaller {
  readonly type: string;
  readonly requestId?: string;
  readonly reason?: string;
}

export interface ExportInput {
  readonly caller: ExportCaller;
  /** The datastore's guid. */
  readonly datastoreId: string;
  readonly datastoreName: string;
  /** One of `EXPORT_FORMATS`; anything else is refused. */
  readonly targetFormat: string;
  readonly outputPath: string;
  /** Whatever lies in that folder itself is imported. */
  readonly isIntoInbox?: boolean;
  /** Where that lies in the end which is put together in the output folder. */
  readonly movesTo?: string;
  readonly options: ExportOptions;
  /** One that will lie among others: it has no folder. */
  readonly isSingleDocument?: boolean;
  /** For a text that is wanted by itself: what its links lead to may be large. */
  readonly isWithoutFiles?: boolean;
  /** Without it the whole datastore is exported. */
  readonly selection?: ExportSelection;
}

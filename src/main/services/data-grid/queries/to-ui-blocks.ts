/*
 * Turns stored block rows into the blocks the window shows, and logs and drops those that fail
 * conversion, so the result can be shorter than the input.
 */
import type { BlockRow } from "../../../../../shared/data-grid/block-row.ts";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { loadNameLookupContext } from "./name-lookup-context.ts";
import { toUiBlockBatch } from "./ui-block.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** The same blocks as the window shows them, without those that are damaged. */
export function toUiBlocks(db: QueryConnection, stored: readonly BlockRow[]): UiBlock[] {
  // With nothing to convert, the name lookup context is not loaded from the database.
  if (stored.length === 0) return [];
  const { valid, invalid } = toUiBlockBatch(stored, loadNameLookupContext(db));
  for (const { index, errors } of invalid) {
    // The index refers to the stored rows, which is how a failed block gets its id back.
    logger.warn("A damaged block was left out", { id: stored[index]?._id, errors });
  }
  return valid;
}

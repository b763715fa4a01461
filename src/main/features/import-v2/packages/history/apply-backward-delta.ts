/*
 * Takes the temporary database from the state after an event to the state before it. The event's
 * diff is read page by page, each change is turned into the statement that undoes it, and a page's
 * statements run as one batch before the next page is read. To go back over several events, begin
 * with the newest, since a diff fits only the state that its own event left.
 */
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { completeFlags } from "./complete-flags.ts";
import type { DiffRecord } from "./diff-page.ts";
import type { DiffStream } from "./diff-stream.ts";
import type { ReconstructionOptions } from "./reconstruct-block-state.ts";
import { chainHole } from "./reconstruction-errors.ts";
import { undoBlockChange } from "./undo-block-change.ts";

type DeltaOptions = Pick<
  ReconstructionOptions,
  "datastoreDir" | "datastoreId" | "diffPageReader" | "signal" | "vaultDb"
> & {
  readonly pageSize: number;
  /** Read from unless there is another reader. */
  readonly diffs: DiffStream;
  /** Told of the changes that were undone. */
  readonly onChange?: (undone: readonly DiffRecord[]) => void;
};

const log = OTelLoggerFactory.getLogger("kestrune.datastore.reconstruction");

/** Takes back in `new_state` what one event did to the blocks. */
export async function applyBackwardDelta(
  tempDb: TempDatabase,
  eventSequence: number,
  options: DeltaOptions,
): Promise<void> {
  const { datastoreDir, datastoreId, diffs, pageSize, signal, vaultDb } = options;
  const { diffPageReader = diffs.readPage } = options;
  let pagesRead = 0;
  for (let pageOffset = 0, hasMore = true; hasMore; ) {
    signal?.throwIfAborted();
    const page = await diffPageReader({ datastoreDir, eventSequence, pageOffset, pageSize });
    // Pages before this one are already undone, so after this error `new_state` matches neither
    // state.
    if (!page.found) throw chainHole(eventSequence, page.reason);
    // Changes that need no statement drop out here, and `onChange` isn't told of them.
    const undone = completeFlags(page.rows, vaultDb, datastoreId).flatMap((record) => {
      const statement = undoBlockChange(record);
      return statement ? { statement, record } : [];
    });
    if (undone.length > 0) {
      await tempDb.batch(undone.map(({ statement }) => statement));
      options.onChange?.(undone.map(({ record }) => record));
    }
    pagesRead += 1;
    ({ hasMore, nextPageOffset: pageOffset } = page);
  }
  log.debug("Applied backward delta", { eventSequence, pagesRead });
}

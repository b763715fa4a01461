import type { DatasourceDescriptor } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { PluginContext } from "../framework/plugin-context.ts";
import { firstLine } from "./first-line.ts";

export const ENTRY_FAILED = "ENTRY_FAILED";

/** A disk without room, or a computer without memory or open files to spare: for these, no entry is to blame. */
const FAULT_OF_COMPUTER = /^(?:ENOSPC|EDQUOT|EMFILE|ENFILE|ENOMEM|SQLITE_(?:FULL|IOERR|NOMEM|BUSY)\w*)$/;

/** The word for one entry and for several. */
export type EntryKind = Pick<DatasourceDescriptor, "entry">;

export interface FailedEntry {
  /** That of its block. Without one, the vault can't have it. */
  readonly uid: string | undefined;
  /** What people call it, as far as the source tells it. */
  readonly name: unknown;
  /** Only this is missing of the entry with that name, such as a message of a chat. */
  readonly isPart?: boolean;
  readonly error: unknown;
}

/**
 * Whatever an importer can't read or build goes through here, so that it costs only itself: an update keeps what the vault
 * has of it, and people read its name under what was left out. Of several kinds in one source, each has its own descriptor.
 * What would fail for all others, too, ends the import.
 */
export function reportFailedEntry(
  { entry: [kind] }: EntryKind,
  { uid, name, isPart = false, error }: FailedEntry,
  context: Pick<PluginContext, "cancellationToken" | "logger" | "pushWarning" | "reportUnread">,
): void {
  context.cancellationToken.throwIfCancelled();
  if (error instanceof Error && "code" in error && FAULT_OF_COMPUTER.test(String(error.code))) throw error;
  const title = typeof name === "string" ? firstLine(name) : "";
  const article = /^[aeiou]/.test(kind) ? "an" : "a";
  const entry = title ? `the ${kind} “${title}”` : `${article} ${kind}`;
  const what = isPart ? `part of ${entry}` : entry;
  const message = `${what[0]!.toUpperCase()}${what.slice(1)} could not be imported.`;
  context.logger.error("A part of the source could not be imported", error, { uid });
  context.pushWarning({
    code: ENTRY_FAILED,
    message,
    details: { uid, error: messageOf(error) },
    leftOut: { entries: 1 },
  });
  if (uid !== undefined) context.reportUnread({ uid });
}

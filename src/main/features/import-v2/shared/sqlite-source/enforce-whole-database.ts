import type { PluginContext } from "../../framework/plugin-context.ts";
import { UnusableExportError } from "../unusable-export-error.ts";
import { isCutOff } from "./is-cut-off.ts";

export interface WholeDatabaseGate {
  /** Where the database lies. Its copy may have been filled up. */
  readonly path: string;
  /** Of the program that it belongs to: in a backup, the file itself is named by a number. */
  readonly pluginName: string;
  /** Whether the import updates an existing datastore. */
  readonly isUpdate: boolean;
  readonly context: Pick<PluginContext, "pushWarning">;
}

/**
 * Keeps an existing datastore from being updated out of a database that was cut off: what is missing there would be deleted
 * here. A new datastore gets what can be read, and a warning.
 */
export async function enforceWholeDatabase({
  path,
  pluginName,
  isUpdate,
  context,
}: WholeDatabaseGate): Promise<void> {
  if (!(await isCutOff(path))) return;
  const message = `The database of ${pluginName} was cut off, so a part of it is missing. Please copy it again.`;
  if (isUpdate) throw new UnusableExportError(message);
  context.pushWarning({ code: "source-cut-off", message, leftOut: { parts: 1 } });
}

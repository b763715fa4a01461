import { type FileSelection, FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { ask } from "../bridge/ask.ts";
import { chooseFolders } from "../vaults/folders.ts";
import type { Choosable } from "./choosable.ts";
import type { Importer } from "./importers.ts";

/** The paths of what the user chose. None when that was nothing. */
export async function chooseExport(
  choosable: Choosable,
  importer: Importer,
  { multiple }: { readonly multiple: boolean },
): Promise<readonly string[]> {
  if (choosable === "folder") return chooseFolders({ multiple });
  // Archives count as what they hold, and some exports have no ending by which a dialog could know them.
  const selection: FileSelection = { multiple: multiple || importer.supportsMultipleFiles === true };
  const choice = await ask(FilesystemIpcChannel.SELECT_FILES, selection);
  if (!choice) throw new Error("This computer’s file dialog could not be shown.");
  return choice.canceled ? [] : choice.filePaths;
}

import { FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { ShellIpcChannel } from "../../../../shared/channels/shell.ts";
import { ask } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainMissing } from "../problems/explain-missing.ts";

/** Lets the user choose a folder. Null when none was chosen. */
export const chooseFolder = async (): Promise<string | null> =>
  (await chooseFolders({ multiple: false }))[0] ?? null;

export async function chooseFolders({ multiple = true } = {}): Promise<readonly string[]> {
  const choice = await ask(FilesystemIpcChannel.SELECT_FOLDER, { multiple });
  if (!choice) throw new Error("This computer's folder dialog could not be shown.");
  return choice.canceled ? [] : choice.filePaths;
}

/** Shows a folder in the file manager. */
export async function openFolder(path: string): Promise<void> {
  try {
    await ask(ShellIpcChannel.OPEN_FOLDER, { target: { type: "physical", path } });
  } catch (error) {
    notify("error", explainMissing(error) ?? `No file manager could show the folder. It is at ${path}`);
  }
}

/** Shows a file in the file manager, within its folder. */
export async function showFile(path: string): Promise<void> {
  try {
    await ask(ShellIpcChannel.REVEAL, { target: { type: "physical", path } });
  } catch (error) {
    notify("error", explainMissing(error) ?? `No file manager could show the file. It is ${path}`);
  }
}

/** Whether imported files lie there, as a vault keeps them. */
export async function holdsVaultFiles(folder: string): Promise<boolean> {
  const separator = folder.includes("\\") && !folder.startsWith("/") ? "\\" : "/";
  const path = `${folder.replace(/[/\\]+$/, "")}${separator}datastores`;
  return Boolean(await ask(FilesystemIpcChannel.GET_FILE_METADATA, { path }));
}

import { FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { ShellIpcChannel } from "../../../../shared/channels/shell.ts";
import { ask, askToDo } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainMissing } from "../problems/explain-missing.ts";

/** Lets the user choose a folder. Null when none was chosen. */
export async function chooseFolder(): Promise<string | null> {
  const choice = await ask<{ canceled: boolean; filePaths: string[] } | null | undefined>(
    FilesystemIpcChannel.SELECT_FOLDER,
  );
  if (!choice) throw new Error("This computer's folder dialog could not be shown.");
  return choice.canceled ? null : (choice.filePaths[0] ?? null);
}

/** Shows a folder in the file manager. */
export async function openFolder(path: string): Promise<void> {
  try {
    await askToDo(ShellIpcChannel.OPEN_FOLDER, { target: { type: "physical", path } });
  } catch (error) {
    notify("error", explainMissing(error) ?? `No file manager could show the folder. It is at ${path}`);
  }
}

/** Shows a file in the file manager, within its folder. */
export async function showFile(path: string): Promise<void> {
  try {
    await askToDo(ShellIpcChannel.REVEAL, { target: { type: "physical", path } });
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

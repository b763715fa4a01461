/*
 * Copies a file to a place that the user wants, either straight into a given folder or through a
 * save dialog. In the folder a taken name is avoided by counting up, while the dialog's choice may
 * replace a file. A failed or cancelled dialog is answered with success false and the source's
 * path, but an invalid request or a failed copy rejects, so a caller has to deal with both.
 */
import { constants } from "node:fs";
import { extname, isAbsolute, join, parse } from "node:path";
import { z } from "zod";
import { replaceContent } from "../../filesystem/atomic/replace-content.ts";
import { copyFile } from "../../libs/copy-file.ts";
import { readFileFolderItem } from "../../libs/file-folder-item.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { nameCopiedFile } from "../../services/export/packaging/name-copied-file.ts";
import { FileDialog } from "../files/file-dialog.ts";
import { readRequest } from "../handlers/read-request.ts";
import { mainHandlesLogger } from "./main-handles-logger.ts";

export interface SaveFileAnswer {
  readonly success: boolean;
  readonly canceled?: boolean;
  readonly message: string;
  /** Where the copy is, or the source when there is none. */
  readonly payload: { readonly path: string };
}

const SaveSchema = z.object({
  path: z.string().min(1),
  defaultName: z.string().nullish(),
  /** Where the user wants several copies. */
  folder: z.string().refine(isAbsolute).nullish(),
});
export type SaveFileRequest = z.input<typeof SaveSchema>;
const SCOPE = { scope: "MainHandles" };

/** Lets the user save a copy of a file. */
export async function fsSaveFile(payload: unknown): Promise<SaveFileAnswer> {
  const { path, defaultName, folder } = readRequest(SaveSchema, payload);
  mainHandlesLogger.debug("Saving file path received", { path });
  const { name } = await readFileFolderItem(path);
  // A wanted name that leaves nothing usable falls back to the source's own: ".." for 3f2a.pdf
  // proposes "3f2a.pdf".
  const proposedName = nameCopiedFile(defaultName ?? "", name) || name;
  if (folder) {
    const copy = await copyInto(folder, proposedName, path);
    return { success: true, message: "File saved", payload: { path: copy } };
  }
  // Drops the dot, so "Invoice 5-2024.pdf" gives the extension "pdf" and a filter called "PDF". If
  // neither name has an extension, the filter becomes "File" with "*".
  const extension = (extname(proposedName) || extname(name)).slice(1);
  const choice = await FileDialog.showSaveDialog({
    title: "Save File",
    nameFieldLabel: "File Name",
    defaultPath: proposedName,
    filters: [
      { name: extension.toUpperCase() || "File", extensions: [extension || "*"] },
      { name: "All Files", extensions: ["*"] },
    ],
    properties: ["createDirectory", "showOverwriteConfirmation"],
  });
  // No choice at all means that the dialog itself failed. Answering canceled false lets the caller
  // tell this from a user who changed their mind.
  if (!choice) {
    mainHandlesLogger.error("Save dialog failed before a destination was selected", SCOPE);
    return { success: false, canceled: false, message: "Save dialog failed", payload: { path } };
  }
  if (choice.canceled || !choice.filePath) {
    mainHandlesLogger.info("No file selected in save dialog", SCOPE);
    return { success: false, canceled: true, message: "No file selected", payload: { path } };
  }
  // The user has agreed to lose the file that is there.
  await replaceContent(choice.filePath, (temporary) => copyFile(path, temporary));
  return { success: true, message: "File saved", payload: { path: choice.filePath } };
}

/** Gives the copy's path. What the folder holds already stays: "Photo.jpg", "Photo 2.jpg". */
async function copyInto(folder: string, wanted: string, path: string): Promise<string> {
  const { name, ext } = parse(wanted);
  // Ends with the first free name or with an error other than EEXIST, such as a missing folder.
  for (let number = 1; ; number += 1) {
    const copy = join(folder, number === 1 ? wanted : `${name} ${number}${ext}`);
    try {
      // The copy itself fails when the name is taken. A check beforehand could miss a file that
      // appears in between and overwrite it.
      await copyFile(path, copy, constants.COPYFILE_EXCL);
      return copy;
    } catch (error) {
      if (!hasErrorCode(error, "EEXIST")) throw error;
    }
  }
}

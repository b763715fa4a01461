/*
 * Builds the menu entries for a stored file and carries them out through the main process. Each
 * entry starts its work and hands the promise to attempt, which turns a rejection into a notice.
 * Copying and saving announce their own success.
 */
import { Copy, Download, ExternalLink, FolderOpen } from "lucide-react";
import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { MainHandlesIpcChannel } from "../../../../../shared/channels/main-handles.ts";
import { ShellIpcChannel } from "../../../../../shared/channels/shell.ts";
import { canCopyFile } from "../../../../../shared/copied-files.ts";
import type { SaveFileAnswer } from "../../../../main/window/main-handles/fs-save-file.ts";
import { ask, askToDo } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";
import type { MenuItem } from "../../primitives/menu.tsx";
import { explainMissing } from "../../problems/explain-missing.ts";
import { explainProblem } from "../../problems/explain-problem.ts";
import { openFile } from "./open-file.ts";
import type { StoredFile } from "./stored-file.ts";

interface CopyAnswer {
  readonly success: boolean;
  readonly type?: "image" | "text";
}

/** What can be done with a file outside of the window. */
export function fileActions({ path, target }: Pick<StoredFile, "path" | "target">, name: string): MenuItem[] {
  return [
    {
      label: "Open in its program",
      icon: ExternalLink,
      // The work has begun by the time attempt is called: it gets a running promise, and only adds
      // the handling of its failure.
      onSelect: () => attempt("opened", openFile(target)),
    },
    {
      label: "Show in folder",
      icon: FolderOpen,
      onSelect: () => attempt("shown", askToDo(ShellIpcChannel.REVEAL, { target })),
    },
    ...(canCopyFile(path)
      ? [{ label: "Copy", icon: Copy, onSelect: () => attempt("copied", copyFile(path)) }]
      : []),
    { label: "Save a copy…", icon: Download, onSelect: () => attempt("saved", saveCopy(path, name)) },
  ];
}

/** Puts a picture or a text on the clipboard. */
export async function copyFile(path: string): Promise<void> {
  // Nothing is caught here, so a caller has to deal with the rejection, as fileActions does by way
  // of attempt.
  const { type } = await askToDo<CopyAnswer>(FilesystemIpcChannel.COPY_FILE, { path });
  // An answer without a type is announced as text.
  notify("success", type === "image" ? "Copied the picture" : "Copied the text");
}

async function saveCopy(path: string, defaultName: string): Promise<void> {
  const answer = await ask<SaveFileAnswer>(MainHandlesIpcChannel.SAVE_FILE, { path, defaultName });
  // There are three outcomes: a success is announced, a canceled dialog passes in silence, and any
  // other answer is thrown so that attempt can tell its message.
  if (answer.success) notify("success", `Saved a copy of ${defaultName}`);
  else if (!answer.canceled) throw new Error(answer.message);
}

/**
 * The word in done completes a sentence, so it has to be a participle: "saved" gives “The file
 * could not be saved.” Where explainMissing has an explanation, that replaces the whole sentence.
 */
export function attempt(done: string, work: Promise<unknown>): void {
  work.catch((error: unknown) =>
    notify(
      "error",
      explainMissing(error) ?? `The file could not be ${done}. ${explainProblem(error).reason}`,
    ),
  );
}

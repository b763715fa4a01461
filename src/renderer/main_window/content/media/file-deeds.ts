import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { MainHandlesIpcChannel } from "../../../../../shared/channels/main-handles.ts";
import { ShellIpcChannel } from "../../../../../shared/channels/shell.ts";
import type { SaveFileAnswer } from "../../../../main/window/main-handles/fs-save-file.ts";
import { ask, askToDo } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";
import { explainMissing } from "../../problems/explain-missing.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import type { AnyFile } from "./any-file.ts";
import { openFile } from "./open-file.ts";

interface CopyAnswer {
  readonly success: boolean;
  readonly type?: "image" | "text";
}

export const openInProgram = ({ findTarget }: AnyFile): Promise<void> =>
  attempt("opened", async () => openFile(await findTarget()));

export const showInFolder = ({ findTarget }: AnyFile): Promise<void> =>
  attempt("shown", async () => {
    await askToDo(ShellIpcChannel.REVEAL, { target: await findTarget() });
  });

/** Puts a picture or a text on the clipboard. */
export const copyContent = ({ findPath }: AnyFile): Promise<void> =>
  attempt("copied", async () => {
    const { type } = await askToDo<CopyAnswer>(FilesystemIpcChannel.COPY_FILE, { path: await findPath() });
    notify("success", type === "image" ? "Copied the picture" : "Copied the text");
  });

export const saveCopy = ({ name, findPath }: AnyFile): Promise<void> =>
  attempt("saved", async () => {
    const request = { path: await findPath(), defaultName: name };
    const answer = await ask<SaveFileAnswer>(MainHandlesIpcChannel.SAVE_FILE, request);
    if (answer.success) notify("success", `Saved a copy of ${name}`);
    else if (!answer.canceled) throw new Error(answer.message);
  });

/** Tells why it could not be done, if it could not. */
export async function attempt(done: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    notify("error", explainMissing(error) ?? `The file could not be ${done}. ${explainBriefly(error)}`);
  }
}

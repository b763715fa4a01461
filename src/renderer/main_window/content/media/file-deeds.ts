/*
 * Carries out what a user can do with files described by AnyFile: open, show in the folder, copy
 * or save them. The deeds for a single file run inside attempt, including the search for the path
 * or target, so a failed search ends in a notice just like a failed deed. saveCopies reports for
 * itself, since it goes on after a failure and sums up at the end.
 */
import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { MainHandlesIpcChannel } from "../../../../../shared/channels/main-handles.ts";
import { ShellIpcChannel } from "../../../../../shared/channels/shell.ts";
import { ask, askForOutcome } from "../../bridge/ask.ts";
import { countOf } from "../../formats/numbers.ts";
import { dismissToast, notify, putToast } from "../../notifications/notify.ts";
import { explainMissing } from "../../problems/explain-missing.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { chooseFolder } from "../../vaults/folders.ts";
import type { AnyFile, ChosenFiles } from "./any-file.ts";
import { openFile } from "./open-file.ts";

const SLOW_AFTER_MS = 1_500;
/**
 * One hour. The toast should stay until dismissToast removes it, so this is only an upper limit.
 */
const LONGEST_MS = 60 * 60_000;

/**
 * The target is awaited before tellIfSlow is called, so the time that the search takes doesn't
 * count towards the delay of the toast.
 */
export const openInProgram = ({ name, findTarget }: AnyFile): Promise<void> =>
  attempt("opened", async () => tellIfSlow(name, openFile({ ...(await findTarget()), name })));

export const showInFolder = ({ name, findTarget }: AnyFile): Promise<void> =>
  attempt("shown", async () => {
    const target = { ...(await findTarget()), name };
    await tellIfSlow(name, ask(ShellIpcChannel.REVEAL, { target }));
  });

/** Other programs get a copy of what the vault stores, and a film can be large. */
async function tellIfSlow(name: string, opening: Promise<unknown>): Promise<void> {
  // The toast is put up and dismissed under the same id, so both calls have to use this one.
  const id = `opening ${name}`;
  const message = `Opening “${name}”…`;
  const tell = () => putToast({ id, kind: "info", message, duration: LONGEST_MS });
  const timer = setTimeout(tell, SLOW_AFTER_MS);
  try {
    await opening;
  } finally {
    // Runs after success and failure alike. An opening that takes 300 ms is done before the 1,500
    // ms are over, and without this the toast would still appear afterwards. One that is there
    // already is taken away by the next line.
    clearTimeout(timer);
    dismissToast(id);
  }
}

/** Puts a picture or a text on the clipboard. */
export const copyContent = ({ findPath }: AnyFile): Promise<void> =>
  attempt("copied", async () => {
    const { type } = await ask(FilesystemIpcChannel.COPY_FILE, { path: await findPath() });
    notify("success", type === "image" ? "Copied the picture" : "Copied the text");
  });

export const saveCopy = ({ name, findPath }: AnyFile): Promise<void> =>
  attempt("saved", async () => {
    const answer = await askForOutcome(MainHandlesIpcChannel.SAVE_FILE, {
      path: await findPath(),
      defaultName: name,
    });
    // A canceled dialog needs no notice. Any other failure comes back as an answer here, and is
    // thrown so that attempt can report it.
    if (answer.success) notify("success", `Saved a copy of ${name}`);
    else if (!answer.canceled) throw new Error(answer.message);
  });

/** Puts copies into a folder of the user's choice. One that fails doesn't keep the others from it. */
export async function saveCopies({ read }: ChosenFiles): Promise<void> {
  try {
    // The folder is chosen before the list is read, so a dismissed choice costs no reading.
    const folder = await chooseFolder();
    if (!folder) return;
    const files = await read();
    const failures: unknown[] = [];
    // The copies are made one after another. The search for a path stands inside the inner try as
    // well, so a file that can't be found counts as one failure and the loop goes on.
    for (const { name, findPath } of files) {
      try {
        await ask(MainHandlesIpcChannel.SAVE_FILE, { path: await findPath(), defaultName: name, folder });
      } catch (error) {
        failures.push(error);
      }
    }
    // With five files and two failures, one notice tells of three copies and another of two files,
    // with the reason of the first failure alone. An empty list gives no notice.
    const savedCount = files.length - failures.length;
    if (savedCount > 0) notify("success", `Saved ${countOf(savedCount, "copy", "copies")} in ${folder}`);
    if (failures.length === 0) return;
    notify("error", `${countOf(failures.length, "file")} could not be saved. ${explainBriefly(failures[0])}`);
  } catch (error) {
    notify("error", `The files could not be saved. ${explainBriefly(error)}`);
  }
}

/** Tells why it could not be done, if it could not. */
export async function attempt(done: string, work: () => Promise<void>): Promise<void> {
  // The error ends here: the returned promise resolves after a failure, too, so a caller can't
  // tell from it whether the work succeeded.
  try {
    await work();
  } catch (error) {
    notify("error", explainMissing(error) ?? `The file could not be ${done}. ${explainBriefly(error)}`);
  }
}

/*
 * Finds a program that can show a file dialog on this platform, runs it as a child process and
 * turns its output and exit code into paths. A caller takes a builder from `findFileDialog`, gives
 * it a question and passes the resulting description to `showFileDialog`. Running children stay in
 * a shared set, so that the exit handler can end them.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { text } from "node:stream/consumers";
import type { FileDialogProgram, FileQuestion } from "./file-question.ts";
import { kdialogDialog, zenityDialog } from "./linux-file-dialogs.ts";
import { macDialog } from "./mac-file-dialog.ts";
import { windowsDialog } from "./windows-file-dialog.ts";

const openDialogs = new Set<ChildProcess>();
// A dialog whose answer nobody awaits any more must not stay behind.
process.once("exit", () => {
  for (const dialog of openDialogs) dialog.kill();
});

/** The program that can show the system's file dialog here, if there is one. */
export function findFileDialog(): ((question: FileQuestion) => FileDialogProgram) | undefined {
  if (process.platform === "darwin") return macDialog;
  if (process.platform === "win32") return windowsDialog;
  // With neither an X11 nor a Wayland display, no dialog could appear.
  if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) return undefined;
  const dialogs = [
    { program: "zenity", ask: zenityDialog },
    { program: "kdialog", ask: kdialogDialog },
  ];
  // The order is a preference only: the other program still serves when the first isn't installed.
  if (process.env.XDG_CURRENT_DESKTOP?.includes("KDE")) dialogs.reverse();
  return dialogs.find(({ program }) => isInstalled(program))?.ask;
}

/** The chosen paths; none when the user cancelled. */
export async function showFileDialog(dialog: FileDialogProgram): Promise<string[]> {
  const child = spawn(dialog.program, dialog.args, {
    // A bare file name starts from here.
    cwd: homedir(),
    env: { ...process.env, ...dialog.environment },
    stdio: ["ignore", "pipe", "ignore"],
    windowsHide: true,
  });
  openDialogs.add(child);
  const ended = Promise.withResolvers<number | null>();
  // A program that can't be started reports `error`. `close`, unlike `exit`, waits until the
  // output has ended too.
  child.once("error", ended.reject).once("close", ended.resolve);
  try {
    // The output is read while the program runs, as a full pipe would stall it.
    const [output, exitCode] = await Promise.all([text(child.stdout), ended.promise]);
    if (exitCode === 0) return dialog.readPaths(output);
    // The code is null when a signal ended the program, which counts as cancelling.
    if (exitCode === dialog.cancelExitCode || exitCode === null) return [];
    throw new Error(`The file dialog of ${dialog.program} failed with ${exitCode}.`);
  } finally {
    openDialogs.delete(child);
  }
}

function isInstalled(program: string): boolean {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, program)));
}

/*
 * Describes how to run zenity or kdialog for a question and how to read the chosen paths from
 * their output. Each exported function pairs its arguments with a `readPaths` for the format that
 * those arguments ask for, so the two must change together. Nothing is started here.
 */
import { statSync } from "node:fs";
import type { FileFilter } from "../api/dialogs.ts";
import type { FileDialogProgram, FileQuestion } from "./file-question.ts";

// Names may hold line breaks and every printable character.
const SEPARATOR = "\u0001";

export function zenityDialog(question: FileQuestion): FileDialogProgram {
  const args = ["--file-selection", `--title=${question.title}`];
  if (question.kind === "folder") args.push("--directory");
  if (question.kind === "save") args.push("--save", "--confirm-overwrite");
  if (question.allowsMany) args.push("--multiple", `--separator=${SEPARATOR}`);
  if (question.defaultPath) args.push(`--filename=${asStartingPoint(question.defaultPath)}`);
  for (const { name, extensions } of question.filters) {
    // A "|" divides the name from its patterns, so one within the name becomes "/".
    args.push(`--file-filter=${name.replaceAll("|", "/")} | ${extensions.map(anyCasePattern).join(" ")}`);
  }
  return {
    program: "zenity",
    args,
    cancelExitCode: 1,
    readPaths: (output) => withoutLastBreak(output).split(SEPARATOR),
  };
}

const KDIALOG_KINDS = {
  file: "--getopenfilename",
  folder: "--getexistingdirectory",
  save: "--getsavefilename",
};

export function kdialogDialog(question: FileQuestion): FileDialogProgram {
  const args = ["--title", question.title];
  if (question.allowsMany) args.push("--multiple", "--separate-output");
  // The starting place and the filters go by position, so "." fills the first place when there is
  // no default path; the filters would be taken for it otherwise.
  args.push(KDIALOG_KINDS[question.kind], question.defaultPath ?? ".");
  if (question.kind !== "folder" && question.filters.length > 0) {
    args.push(question.filters.map(kdialogFilter).join("\n"));
  }
  return {
    program: "kdialog",
    args,
    cancelExitCode: 1,
    // A single choice isn't split, so line breaks within its name survive.
    readPaths: (output) =>
      question.allowsMany ? withoutLastBreak(output).split("\n") : [withoutLastBreak(output)],
  };
}

function kdialogFilter({ name, extensions }: FileFilter): string {
  // Characters with a meaning in the filter's text become spaces: "Text|Notes" for "txt" gives
  // "Text Notes (*.txt *.TXT)".
  return `${name.replace(/[()|\n]/g, " ").trim()} (${extensions.map(patterns).join(" ")})`;
}

// This dialog adds the first pattern's ending to a name without one.
function patterns(extension: string): string {
  return extension === "*" ? "*" : `*.${extension} *.${extension.toUpperCase()}`;
}

// The dialog heeds the case of letters: "*.[tT][xX][tT]".
function anyCasePattern(extension: string): string {
  if (extension === "*") return "*";
  // Characters other than letters stay as they are: "mp3" gives "*.[mM][pP]3".
  return `*.${extension.replace(/\p{L}/gu, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`;
}

// Without the slash the dialogs open the folder's parent and select the folder.
function asStartingPoint(path: string): string {
  // A path that doesn't exist counts as no folder and passes unchanged, as the name of a new file
  // does.
  const isFolder = statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
  return isFolder && !path.endsWith("/") ? `${path}/` : path;
}

function withoutLastBreak(output: string): string {
  // Takes off one break at most, the program's own, since a name may end with one: "/a\n\n" gives
  // "/a\n".
  return output.replace(/\n$/, "");
}

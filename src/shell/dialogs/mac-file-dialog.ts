/*
 * Describes a run of osascript that shows the system's chooser and prints the chosen paths as
 * JSON. The script takes its options from the question and catches the error of a cancelled
 * dialog, for which it prints an empty list. A cancelled choice therefore ends with 0, just like a
 * made one, and `readPaths` tells them apart by the list's length alone.
 */
import type { FileDialogProgram, FileQuestion } from "./file-question.ts";

// The question arrives as data in the script's argument and is never part of its text.
const SCRIPT = `
function run([question]) {
  const { kind, title, message, defaultPath, extensions, allowsMany, showsHidden } = JSON.parse(question);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  const files = $.NSFileManager.defaultManager;
  const options = { withPrompt: message || title };
  const place = defaultPath && defaultPath.startsWith("/") ? defaultPath : undefined;
  const parent = place && place.slice(0, place.lastIndexOf("/")) || "/";
  if (kind === "save") {
    if (defaultPath) options.defaultName = defaultPath.split("/").pop();
    if (place && files.fileExistsAtPath(parent)) options.defaultLocation = Path(parent);
  } else {
    if (place && files.fileExistsAtPath(place)) options.defaultLocation = Path(place);
    if (allowsMany) options.multipleSelectionsAllowed = true;
    options.invisibles = showsHidden;
    if (kind === "file" && extensions.length > 0) options.ofType = extensions;
  }
  app.activate();
  try {
    const ask = { file: "chooseFile", folder: "chooseFolder", save: "chooseFileName" }[kind];
    const chosen = app[ask](options);
    return JSON.stringify([].concat(chosen).map(String));
  } catch (error) {
    if (error.errorNumber === -128) return "[]";
    throw error;
  }
}`;

export function macDialog(question: FileQuestion): FileDialogProgram {
  const extensions = question.filters.flatMap((filter) => filter.extensions);
  // A "*" in one filter empties the list, and the script sets no `ofType` for an empty list, so
  // files of all types can be chosen.
  const asked = { ...question, extensions: extensions.includes("*") ? [] : extensions };
  return {
    program: "osascript",
    args: ["-l", "JavaScript", "-e", SCRIPT, JSON.stringify(asked)],
    cancelExitCode: 0,
    // JSON carries line breaks within names escaped, so the output needs no separator and no
    // trimming.
    readPaths: (output) => JSON.parse(output),
  };
}

import { posix } from "node:path";

/** Whether a file lies in the folders, or is one of the files, that somebody has named. Tools write "/" on every system. */
export function createFolderFilter(names) {
  const folders = names.map((name) => posix.normalize(name.replaceAll("\\", "/")).replace(/\/$/, ""));
  return (file) =>
    folders.some((folder) => folder === "." || file === folder || file.startsWith(`${folder}/`));
}

import { isInside } from "../../filesystem/guards/is-inside.ts";

/** How the system tells it: "EROFS: read-only file system, copyfile '/tmp/a.html' -> '/media/usb/a.html'". */
const TROUBLE = /\b(E[A-Z]{2,}: [^,:'"]+), \w+ '(.*?)'(?: -> '(.*)')?$/s;

/**
 * Until an export is complete, its files and folders have names that nobody knows. So whatever goes wrong in this folder is
 * told of the one that was chosen.
 */
export function nameChosenFolder(message: string, folder: string, chosen = folder): string {
  return message
    .replace(TROUBLE, (words: string, reason: string, path: string, target = path) => {
      // What is copied is there mostly.
      const place = reason.startsWith("ENOENT") ? path : target;
      return isInside(folder, place) ? `${reason}, open '${folder}'` : words;
    })
    .replaceAll(folder, () => chosen);
}

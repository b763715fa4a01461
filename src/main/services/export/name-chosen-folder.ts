import { isInside } from "../../filesystem/guards/is-inside.ts";

/** How the system tells it: "EROFS: read-only file system, copyfile '/tmp/a.html' -> '/media/usb/a.html'". */
const TROUBLE = /\b(E[A-Z]{2,}: [^,:'"]+), \w+ '(.*?)'(?: -> '(.*)')?$/s;

/**
 * Until an export is complete, its files have names that nobody knows, and may lie in a hidden folder. So whatever goes
 * wrong there is told of the folder that was chosen.
 */
export function nameChosenFolder(message: string, chosen: string, hidden = chosen): string {
  if (!message.includes(hidden)) return message;
  return message
    .replaceAll(hidden, () => chosen)
    .replace(TROUBLE, (words: string, reason: string, path: string, target = path) => {
      // What is copied is there mostly.
      const place = reason.startsWith("ENOENT") ? path : target;
      return isInside(chosen, place) ? `${reason}, open '${chosen}'` : words;
    });
}

import { posix } from "node:path";
import { PACKAGE_SIDECAR_FILENAME } from "../packaging/package-sidecar.ts";
import { safeFileName } from "../packaging/safe-file-name.ts";

export interface FileLink {
  /** As the note has it: "../photos/sea%20view.png". */
  readonly link: string;
  /** `[[sea view.png]]`, which finds the file wherever it lies. */
  readonly isByName: boolean;
  readonly notePath: string;
}

const FOLDER_OF_NAMED_FILES = "resources";

/** Puts the files that notes show to where their links lead, so that the notes can stay as they are. */
export class RestoredFiles {
  /** The names of stored files by their places in the exported folder. */
  readonly places = new Map<string, string>();
  readonly #taken = new Map<string, string>();

  constructor(places?: ReadonlyMap<string, string>) {
    this.addAll(places);
  }

  /** False when the file can't lie there. */
  restore(link: FileLink, storedName: string): boolean {
    const place = findPlace(link);
    return isFree(place) && this.addAll(new Map([[place, storedName]]));
  }

  /** Adds none of them, and gives false, when another file lies at one of the places. */
  addAll(places: ReadonlyMap<string, string> = new Map()): boolean {
    const added = [...places].map(([place, storedName]) => ({ place, storedName, key: toKey(place) }));
    if (added.some(({ key, storedName }) => (this.#taken.get(key) ?? storedName) !== storedName))
      return false;
    for (const { place, storedName, key } of added) {
      this.#taken.set(key, storedName);
      this.places.set(place, storedName);
    }
    return true;
  }
}

/** Many systems take "Map.png" and "map.png" for the same file. */
const toKey = (place: string): string => place.normalize("NFC").toUpperCase();

function findPlace({ link, isByName, notePath }: FileLink): string {
  // What follows the sign is a place within the file: `[[Books.base#Author]]`.
  const path = isByName ? link.replace(/#.*$/s, "") : decode(link.replace(/[?#].*$/s, ""));
  if (isByName && !path.includes("/")) return `${FOLDER_OF_NAMED_FILES}/${path}`;
  const isFromTop = path.startsWith("/") || (isByName && !path.startsWith("."));
  return isFromTop ? posix.join("/", path).slice(1) : posix.join(posix.dirname(notePath), path);
}

/** Neither outside of the folder, nor under a name that a system refuses, nor in the place of another file. */
function isFree(place: string): boolean {
  if (place === PACKAGE_SIDECAR_FILENAME || /\.md$/i.test(place)) return false;
  return place.split("/").every((name) => name !== "" && safeFileName(name) === name.normalize("NFC"));
}

function decode(link: string): string {
  try {
    return decodeURIComponent(link);
  } catch {
    return link;
  }
}

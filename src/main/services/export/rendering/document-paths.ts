import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
import { safeFileName } from "../packaging/safe-file-name.ts";
import { UniqueFileNames } from "../packaging/unique-file-names.ts";
import type { FolderRow, RootRow } from "../working-database/rows.ts";
import { documentFileName } from "./document-file-name.ts";
import { firstCharacters } from "./first-characters.ts";
import { type ProjectionRootMetadata, parseProjectionMetadata } from "./projection/projection-metadata.ts";

/** Windows takes 260, of which some go to the folder that somebody has chosen. */
const LONGEST_PATH_CHARS = 180;
const LONGEST_FOLDER_PATH_CHARS = 120;
/** What lies deeper is put into the last folder that has a name people can read. */
const SHORTEST_FOLDER_CHARS = 12;
const NAMELESS = "Untitled";

/** Gives each document a place of its own, in the folders of its source. */
export class DocumentPaths {
  readonly #folders: ReadonlyMap<number, FolderRow>;
  readonly #keepsNotePaths: boolean;
  readonly #extension: string;
  readonly #names = new UniqueFileNames();
  readonly #openedFolders = new Map<string, string>();
  #position = 0;

  /** `keepsNotePaths` is for notes that know their folders by themselves. */
  constructor(folders: readonly FolderRow[], extension: string, keepsNotePaths: boolean) {
    this.#keepsNotePaths = keepsNotePaths;
    this.#folders = new Map(folders.map((folder) => [folder._id, folder]));
    this.#extension = extension;
  }

  take(root: RootRow): string {
    const metadata = parseProjectionMetadata(root.metadata);
    const folder = this.#pathOfAll(root, metadata);
    const longestName = LONGEST_PATH_CHARS - folder.length;
    return this.#names.take(
      folder +
        documentFileName(root, this.#position++, { extension: this.#extension, longestName, metadata }),
    );
  }

  #pathOfAll({ folder }: RootRow, { processedData }: ProjectionRootMetadata): string {
    const { original_folder_path: mailFolder, relativePath, datasource } = processedData;
    if (folder !== null && this.#folders.has(folder)) {
      // Mail programs name the folder of a mail from the top of their archive.
      const names = typeof mailFolder === "string" ? mailFolder.split("/").slice(1) : [];
      return this.#openAll(this.#pathOf(folder), names);
    }
    const isNote = this.#keepsNotePaths && datasource === MARKDOWN.id && typeof relativePath === "string";
    return isNote ? this.#openAll("", relativePath.split("/").slice(0, -1)) : "";
  }

  #openAll(start: string, names: readonly string[]): string {
    let path = start;
    for (const name of names) path = this.#open(`${path}/${name}`, path, name);
    return path;
  }

  #pathOf(id: number | null): string {
    const folder = this.#folders.get(id ?? Number.NaN);
    if (!folder) return "";
    const parent = this.#pathOf(folder.container);
    return folder.name === null ? parent : this.#open(String(id), parent, folder.name);
  }

  /** Ends with a slash. Two folders of one name stay apart. */
  #open(key: string, parent: string, name: string): string {
    const known = this.#openedFolders.get(key);
    if (known !== undefined) return known;
    const room = LONGEST_FOLDER_PATH_CHARS - parent.length;
    const short = safeFileName(firstCharacters(name.trim().replace(/\s+/g, " "), room)) || NAMELESS;
    const path = room < SHORTEST_FOLDER_CHARS ? parent : `${this.#names.take(parent + short, "")}/`;
    this.#openedFolders.set(key, path);
    return path;
  }
}

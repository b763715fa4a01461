import { posix } from "node:path";
import { sanitizeFilename } from "../../transform/page-path.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";

const SELECT_PAGES = `
  SELECT content AS name, source_uid AS uid, path FROM source_blocks JOIN documents ON documents.root_id = _id
  ORDER BY _id DESC`;

interface Page {
  readonly name: string;
  readonly uid: string;
  readonly path: string;
}

/** Each piece of an export asks for them, and there can be a hundred thousand pages. */
const KNOWN = new WeakMap<ExportTempDatabase, PageLinks>();

/** Knows where the documents of an export lie, for links from one to another. */
export class PageLinks {
  readonly #tempDb: ExportTempDatabase;
  #paths: ReadonlyMap<string, string> | undefined;
  #from: { readonly rootId: number; readonly folder: string } | undefined;

  private constructor(tempDb: ExportTempDatabase) {
    this.#tempDb = tempDb;
  }

  /** To be called once the places of all documents are planned. */
  static of(tempDb: ExportTempDatabase): PageLinks {
    const links = KNOWN.get(tempDb) ?? new PageLinks(tempDb);
    KNOWN.set(tempDb, links);
    return links;
  }

  /** By its name, or by the id that its source gives it. */
  has(page: string): boolean {
    return this.#pathOf(page) !== undefined;
  }

  /** Seen from the document of this root. Nothing for a page that is not exported. */
  find(page: string, rootId: number | null | undefined): string | undefined {
    const path = this.#pathOf(page);
    if (path === undefined) return undefined;
    const link = posix.relative(this.#folderOf(rootId ?? Number.NaN), path);
    return link.startsWith("../") ? link : `./${link}`;
  }

  #pathOf(page: string): string | undefined {
    this.#paths ??= this.#readPaths();
    return this.#paths.get(page) ?? this.#paths.get(sanitizeFilename(page));
  }

  #readPaths(): ReadonlyMap<string, string> {
    const pages = this.#tempDb.execute<Page>(SELECT_PAGES);
    return new Map([
      ...pages.map(({ uid, path }) => [uid, path] as const),
      // Some addresses have the name of their page in small letters, with dashes for blanks.
      ...pages.map(({ name, path }) => [sanitizeFilename(name), path] as const),
      ...pages.map(({ name, path }) => [name, path] as const),
    ]);
  }

  #folderOf(rootId: number): string {
    if (this.#from?.rootId !== rootId) {
      const [document] = this.#tempDb.getDocuments([rootId]);
      this.#from = { rootId, folder: posix.dirname(document?.path ?? "") };
    }
    return this.#from!.folder;
  }
}

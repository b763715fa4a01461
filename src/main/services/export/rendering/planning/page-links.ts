import { posix } from "node:path";
import { sanitizeFilename } from "../../transform/page-path.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";

const SELECT_PAGES = `
  SELECT content AS name, path FROM source_blocks LEFT JOIN documents ON documents.root_id = _id
  WHERE container IS NULL ORDER BY _id DESC`;

/** Knows where the documents of an export lie, for links from one to another. */
export class PageLinks {
  readonly #tempDb: ExportTempDatabase;
  #pages: ReadonlyMap<string, string | null> | undefined;
  #simplePages: ReadonlyMap<string, string | null> | undefined;
  #from: { readonly rootId: number; readonly folder: string } | undefined;

  constructor(tempDb: ExportTempDatabase) {
    this.#tempDb = tempDb;
  }

  has(pageName: string): boolean {
    return this.#all.has(pageName);
  }

  /** Seen from the document of this root. Nothing for a page that is not exported. */
  find(pageName: string, rootId: number | null | undefined): string | undefined {
    const path = this.#all.get(pageName) ?? this.#bySimpleName.get(sanitizeFilename(pageName));
    if (!path) return undefined;
    const link = posix.relative(this.#folderOf(rootId ?? Number.NaN), path);
    return link.startsWith("../") ? link : `./${link}`;
  }

  get #all(): ReadonlyMap<string, string | null> {
    this.#pages ??= new Map(
      this.#tempDb
        .execute<{ name: string; path: string | null }>(SELECT_PAGES)
        .map(({ name, path }) => [name, path]),
    );
    return this.#pages;
  }

  /** Some addresses have the name of their page in small letters, with dashes for blanks. */
  get #bySimpleName(): ReadonlyMap<string, string | null> {
    this.#simplePages ??= new Map(Array.from(this.#all, ([name, path]) => [sanitizeFilename(name), path]));
    return this.#simplePages;
  }

  #folderOf(rootId: number): string {
    if (this.#from?.rootId !== rootId) {
      const [document] = this.#tempDb.getDocuments([rootId]);
      this.#from = { rootId, folder: posix.dirname(document?.path ?? "") };
    }
    return this.#from!.folder;
  }
}

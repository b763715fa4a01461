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

interface LinkingPage {
  readonly rootId: number;
  readonly folder: string;
  /** The folder in which it lay in its source, if it did. */
  readonly sourceFolder: string;
}

/** Each piece of an export asks for them, and there can be a hundred thousand pages. */
const KNOWN = new WeakMap<ExportTempDatabase, PageLinks>();

/** Knows where the documents of an export lie, for links from one to another. */
export class PageLinks {
  readonly #tempDb: ExportTempDatabase;
  #paths: ReadonlyMap<string, string> | undefined;
  #from: LinkingPage | undefined;

  private constructor(tempDb: ExportTempDatabase) {
    this.#tempDb = tempDb;
  }

  /** To be called once the places of all documents are planned. */
  static of(tempDb: ExportTempDatabase): PageLinks {
    const links = KNOWN.get(tempDb) ?? new PageLinks(tempDb);
    KNOWN.set(tempDb, links);
    return links;
  }

  /** By its name, by the id that its source gives it, or by its place as the document of this root tells it. */
  has(page: string, rootId: number | null | undefined): boolean {
    return this.#pathOf(page, this.#describe(rootId)) !== undefined;
  }

  /** Seen from the document of this root. Nothing for a page that is not exported. */
  find(page: string, rootId: number | null | undefined): string | undefined {
    const from = this.#describe(rootId);
    const path = this.#pathOf(page, from);
    if (path === undefined) return undefined;
    const link = posix.relative(from.folder, path);
    return link.startsWith("../") ? link : `./${link}`;
  }

  #pathOf(page: string, { sourceFolder }: LinkingPage): string | undefined {
    this.#paths ??= this.#readPaths();
    const names = [posix.join(sourceFolder, page), page, sanitizeFilename(page)];
    return names.map((name) => this.#paths!.get(name)).find((path) => path !== undefined);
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

  #describe(rootId: number | null | undefined): LinkingPage {
    const id = rootId ?? Number.NaN;
    if (this.#from?.rootId !== id) {
      const [document] = this.#tempDb.getDocuments([id]);
      const [root] = this.#tempDb.getRoots([id]);
      const folder = posix.dirname(document?.path ?? "");
      this.#from = { rootId: id, folder, sourceFolder: posix.dirname(root?.source_uid ?? "") };
    }
    return this.#from!;
  }
}

import { posix } from "node:path";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { componentEntitiesOf } from "../../../../features/import-v2/parsing/component-entity.ts";
import { findNotedFile } from "../../../../features/import-v2/plugins/markdown/references/find-noted-file.ts";
import { mimeTypeOfExtension } from "../../../../features/import-v2/shared/known-file-types.ts";
import { storedNameIn } from "../../selection/stored-files.ts";
import { parseInternalAddress } from "../../transform/internal-address.ts";
import {
  type ExportedTarget,
  type LinkTarget,
  toOutsideAddress,
  type WrittenLink,
} from "../../transform/link-target.ts";
import { sanitizeFilename } from "../../transform/page-path.ts";
import { placeOfLink, toPath } from "../../transform/place-of-link.ts";
import { isNameOf } from "../../transform/rules/named-note.ts";
import type { LinkingBlock } from "../../transform/transform-context-factory.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";

// Imported folders know the places of their files by the folders in which these lie.
const SELECT_PAGES = `
  SELECT documents.root_id AS rootId, content AS name, source_uid AS uid, documents.path,
    coalesce(folders.path || '/' || content, source_uid) AS source
  FROM documents CROSS JOIN source_blocks AS root ON root._id = documents.root_id
    LEFT JOIN folders ON folders._id = folder AND instr(metadata, '"subtype":"filesystem"')`;
const SELECT_PAGE = `${SELECT_PAGES} WHERE documents.root_id = ?`;
const FIND_BLOCK = `
  SELECT source_uid AS uid FROM source_blocks INDEXED BY idx_source_blocks_root WHERE root_id = ? AND source_uid = ?`;
const SELECT_TITLE = "SELECT title FROM documents WHERE root_id = ?";
const SELECT_PLACES = "SELECT path FROM file_places WHERE name = ? ORDER BY path";

interface Page {
  readonly rootId: number;
  readonly name: string;
  readonly uid: string;
  readonly path: string;
  /** Where it lay in its source, if that had places. */
  readonly source: string;
}

type NamingText = Pick<LinkingBlock, "metadata" | "content">;
type LinkingDocument = Pick<Page, "path" | "source">;

/** Evernote tells what a note is called when it is linked, but exports never hold the id in its address. */
const EVERNOTE_ADDRESS = /^(?:evernote:\/\/\/view\/|https:\/\/www\.evernote\.com\/shard\/\w+\/nl\/)/;
const NO_PATH = /^(?:[a-z][a-z\d+.-]+:(?!\s|%20)|[/#?]|$)/i;

/** Each piece of an export asks for them, and there can be a hundred thousand pages. */
const KNOWN = new WeakMap<ExportTempDatabase, LinkTargets>();

/** Knows what each link in the texts of an export leads to, whatever its source calls that. */
export class LinkTargets {
  readonly #tempDb: ExportTempDatabase;
  #pages: ReadonlyMap<string, Page> | undefined;
  #places: ReadonlyMap<string, Page> | undefined;
  #hasMovedPages: boolean | undefined;
  #from: (LinkingDocument & { readonly id: number | null | undefined }) | undefined;

  private constructor(tempDb: ExportTempDatabase) {
    this.#tempDb = tempDb;
  }

  /** To be called once the places of all documents and files are planned. */
  static of(tempDb: ExportTempDatabase): LinkTargets {
    const targets = KNOWN.get(tempDb) ?? new LinkTargets(tempDb);
    KNOWN.set(tempDb, targets);
    return targets;
  }

  /** Nothing for what is neither exported nor to be found outside of the vault. */
  find(written: WrittenLink, block: LinkingBlock): LinkTarget | undefined {
    const from = this.#describe(block.rootId);
    const exported = this.#findFile(written, block, from);
    if (exported) return exported;
    const page = this.#findPage(written, block.metadata, from);
    if (page) return this.#leadTo(page, written, from);
    return this.#findBlock(written, block) ?? (written.isByName ? undefined : toOutsideAddress(written));
  }

  /**
   * For notes that go back as they were. Other programs follow a path to the letter, so it only means what lay exactly there.
   */
  findInPlace(written: WrittenLink, block: LinkingBlock): ExportedTarget | undefined {
    const from = this.#describe(block.rootId);
    const exported = this.#findFile(written, block, from);
    if (exported) return exported;
    const page = written.isByName
      ? this.#findPage(written, block.metadata, from)
      : this.#findPageAt(written.link, from);
    return page && this.#leadTo(page, written, from);
  }

  /** Otherwise, only links to files may have to change in notes that go back as they were. */
  get hasMovedPages(): boolean {
    this.#hasMovedPages ??= this.#tempDb
      .execute<Page>(SELECT_PAGES)
      .some(({ source, path }) => source.normalize("NFC") !== path);
    return this.#hasMovedPages;
  }

  /** Of the page that a root has in a graph. Empty in other formats. */
  titleOf(rootId: number): string {
    return this.#tempDb.execute<{ title: string | null }>(SELECT_TITLE, [rootId])[0]?.title ?? "";
  }

  #leadTo(page: Page, written: WrittenLink, from: LinkingDocument): ExportedTarget {
    const path = posix.relative(posix.dirname(from.path), page.path);
    const titleOf = () => this.titleOf(page.rootId);
    return {
      kind: "document",
      path: path.startsWith("../") ? path : `./${path}`,
      place: page.path,
      isFound: leadsTo(page, written, from),
      // Few formats want it.
      get title() {
        return titleOf();
      },
    };
  }

  /** It can have several places, as notes that stay as they were look for their files where these lay. */
  #findFile(written: WrittenLink, block: LinkingBlock, from: LinkingDocument): ExportedTarget | undefined {
    const storedName = findStoredName(written, block);
    if (storedName === undefined) return undefined;
    const places = this.#tempDb
      .execute<{ path: string }>(SELECT_PLACES, [storedName])
      .map(({ path }) => path);
    const wanted = placeOfLink(written, from.path);
    const found = places.find((place) =>
      written.isByName && !written.link.includes("/")
        ? toKey(posix.basename(place)) === toKey(posix.basename(wanted))
        : place === wanted,
    );
    const place =
      found ?? places.find((each) => each.startsWith("resources/")) ?? places[0] ?? `resources/${storedName}`;
    const path = posix.relative(posix.dirname(from.path), place);
    return { kind: "file", storedName, path, place, isFound: found !== undefined };
  }

  /** Footnotes, headings and the like. */
  #findBlock({ link }: WrittenLink, { rootId }: LinkingBlock): LinkTarget | undefined {
    const address = parseInternalAddress(link);
    if (address?.kind !== "block") return undefined;
    const [found] = this.#tempDb.execute<{ uid: string }>(FIND_BLOCK, [rootId ?? null, address.id]);
    return found && { kind: "block", uid: found.uid };
  }

  #findPage(written: WrittenLink, metadata: PlainRecord, { source }: LinkingDocument): Page | undefined {
    const { link, isByName, shown = "" } = written;
    const address = parseInternalAddress(link);
    if (address) {
      // "Daily Notes" and "DAILY NOTES" can have the same address.
      const names = isNameOf(address.id, shown) ? [shown] : [];
      return this.#pageOf(...names, address.id, `${address.id}.md`);
    }
    if (EVERNOTE_ADDRESS.test(link)) return this.#pageOf(shown);
    if (!isByName && NO_PATH.test(link)) return undefined;
    const noted = findNotedPage(link, metadata);
    if (noted !== undefined) return this.#pageOf(noted);
    const path = isByName ? link.replace(/#.*$/s, "").trim() : toPath(link);
    // What shows a picture would show a text in its place.
    if (path === "" || isMedia(path)) return undefined;
    return this.#pageOf(posix.join(posix.dirname(source), path), path, ...(isByName ? [`${path}.md`] : []));
  }

  /** By its name, by the id that its source gives it, or by its place there. */
  #pageOf(...names: readonly string[]): Page | undefined {
    this.#pages ??= this.#readPages();
    for (const name of [...names, ...names.map(sanitizeFilename)]) {
      const page = this.#pages.get(name.normalize("NFC"));
      if (page) return page;
    }
    return undefined;
  }

  #findPageAt(link: string, { source }: LinkingDocument): Page | undefined {
    if (NO_PATH.test(link)) return undefined;
    this.#places ??= this.#readPlaces();
    const place = posix.join(posix.dirname(source), toPath(link)).normalize("NFC");
    return this.#places.get(place) ?? this.#places.get(withoutEnding(place));
  }

  /** Some systems and programs find a note whatever the case, and without its ending. */
  #readPlaces(): ReadonlyMap<string, Page> {
    const pages = this.#tempDb.execute<Page>(SELECT_PAGES).reverse();
    return new Map([
      ...pages.map((page) => [withoutEnding(page.source), page] as const),
      ...pages.map((page) => [page.source.normalize("NFC"), page] as const),
    ]);
  }

  #readPages(): ReadonlyMap<string, Page> {
    // Of several with the same name, the first one is found.
    const pages = this.#tempDb.execute<Page>(SELECT_PAGES).reverse();
    return new Map([
      ...pages.map((page) => [page.source.normalize("NFC"), page] as const),
      ...pages.map((page) => [page.uid.normalize("NFC"), page] as const),
      // Some addresses have the name of their page in small letters, with dashes for blanks.
      ...pages.map((page) => [sanitizeFilename(page.name), page] as const),
      ...pages.map((page) => [page.name.normalize("NFC"), page] as const),
    ]);
  }

  #describe(id: number | null | undefined): LinkingDocument {
    if (!this.#from || this.#from.id !== id) {
      const [page] = this.#tempDb.execute<Page>(SELECT_PAGE, [id ?? null]);
      this.#from = { id, path: page?.path ?? "", source: page?.source ?? "" };
    }
    return this.#from;
  }
}

/** Whether the link finds the page as it is written. */
function leadsTo(
  { uid, name, source, path }: Page,
  { link, isByName }: WrittenLink,
  from: LinkingDocument,
): boolean {
  if (!isByName) {
    const written = posix.join(posix.dirname(from.path), toPath(link));
    return [written, `${written}.md`].map(toKey).includes(toKey(path));
  }
  const place = withoutEnding(path);
  if (withoutEnding(source) === place) return true;
  const written = withoutEnding(link.replace(/#.*$/s, ""));
  if (written.includes("/")) return place.endsWith(written);
  // It may be one of several names that the note has.
  return [uid, name].some((known) => withoutEnding(posix.basename(known)) === posix.basename(place));
}

/** As apps compare it, whatever the case. */
const toKey = (path: string): string => path.normalize("NFC").toLowerCase();

const withoutEnding = (path: string): string => toKey(path).replace(/\.(?:md|markdown)$/, "");

/** Beside a text, its import tells which files it names. */
export function findStoredName(
  { link }: Pick<WrittenLink, "link">,
  { metadata, content = "" }: NamingText,
): string | undefined {
  const stored = storedNameIn(link.trim());
  if (stored !== undefined) return stored;
  const file = findNotedFile(link, { metadata, content });
  return file && storedNameIn(String(file.resource_uri));
}

const findNotedPage = (link: string, metadata: PlainRecord): string | undefined =>
  componentEntitiesOf(metadata).find(
    ({ entity_subtype, entity_properties }) =>
      entity_subtype === "markdown-note" && entity_properties?.asset_uri === link,
  )?.entity_properties?.target_uid;

const isMedia = (path: string): boolean =>
  /^(?:image|audio|video)\//.test(mimeTypeOfExtension(posix.extname(path).slice(1).toLowerCase()) ?? "");

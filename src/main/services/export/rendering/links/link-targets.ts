import { posix } from "node:path";
import { type PlainRecord, recordOf } from "../../../../../../shared/values.ts";
import { referencesIn } from "../../../../features/import-v2/plugins/markdown/references/references-in.ts";
import { mimeTypeOfExtension } from "../../../../features/import-v2/shared/known-file-types.ts";
import { storedNameIn } from "../../selection/stored-files.ts";
import { parseInternalAddress } from "../../transform/internal-address.ts";
import { type LinkTarget, toOutsideAddress, type WrittenLink } from "../../transform/link-target.ts";
import { sanitizeFilename } from "../../transform/page-path.ts";
import { placeOfLink, toPath } from "../../transform/place-of-link.ts";
import { isNameOf } from "../../transform/rules/named-note.ts";
import type { LinkingBlock } from "../../transform/transform-context-factory.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";
import { titlePage } from "../title-page.ts";

// Imported folders know the places of their files by the folders in which these lie.
const SELECT_PAGES = `
  SELECT documents.root_id AS rootId, content AS name, source_uid AS uid, documents.path,
    coalesce(folders.path || '/' || content, source_uid) AS source
  FROM documents CROSS JOIN source_blocks AS root ON root._id = documents.root_id
    LEFT JOIN folders ON folders._id = folder AND instr(metadata, '"subtype":"filesystem"')`;
const SELECT_PAGE = `${SELECT_PAGES} WHERE documents.root_id = ?`;
const FIND_BLOCK = `
  SELECT source_uid AS uid FROM source_blocks INDEXED BY idx_source_blocks_root WHERE root_id = ? AND source_uid = ?`;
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
    const storedName = findStoredName(written, block);
    if (storedName !== undefined)
      return { kind: "file", storedName, ...this.#findFile(storedName, written, from) };
    const page = this.#findPage(written, block.metadata, from);
    if (!page)
      return this.#findBlock(written, block) ?? (written.isByName ? undefined : toOutsideAddress(written));
    const path = posix.relative(posix.dirname(from.path), page.path);
    const tempDb = this.#tempDb;
    return {
      kind: "document",
      path: path.startsWith("../") ? path : `./${path}`,
      place: page.path,
      isFound: leadsTo(page, written, from),
      // Few formats want it.
      get title() {
        return titlePage(tempDb.getRoots([page.rootId])[0]!);
      },
    };
  }

  /** It can have several places, as notes that stay as they were look for their files where these lay. */
  #findFile(storedName: string, written: WrittenLink, from: LinkingDocument) {
    const places = this.#tempDb
      .execute<{ path: string }>(SELECT_PLACES, [storedName])
      .map(({ path }) => path);
    const wanted = placeOfLink(written, from.path);
    const found = places.find((place) =>
      written.isByName && !written.link.includes("/")
        ? posix.basename(place) === posix.basename(wanted)
        : place === wanted,
    );
    const place =
      found ?? places.find((each) => each.startsWith("resources/")) ?? places[0] ?? `resources/${storedName}`;
    return { path: posix.relative(posix.dirname(from.path), place), isFound: found !== undefined };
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
function leadsTo({ uid, name, path }: Page, { link, isByName }: WrittenLink, from: LinkingDocument): boolean {
  const written = withoutEnding(isByName ? link.replace(/#.*$/s, "") : toPath(link));
  const place = withoutEnding(path);
  if (!isByName)
    return [posix.normalize(written), posix.join(posix.dirname(from.path), written)].includes(place);
  if (written.includes("/")) return place.endsWith(written);
  // It may be one of several names that the note has.
  return [uid, name].some((known) => withoutEnding(posix.basename(known)) === posix.basename(place));
}

/** As apps compare it, whatever the case. */
const withoutEnding = (path: string): string =>
  path
    .normalize("NFC")
    .toLowerCase()
    .replace(/\.(?:md|markdown)$/, "");

/** The import tells beside a text which files it names, by their links, or by their names alone. */
export function findStoredName(
  { link, isByName }: WrittenLink,
  { metadata, content = "" }: NamingText,
): string | undefined {
  const stored = storedNameIn(link.trim());
  if (stored !== undefined) return stored;
  const files = listEntities(metadata)
    .map(({ entity_properties }) => recordOf(entity_properties))
    .filter(({ resource_uri }) => typeof resource_uri === "string");
  if (files.length === 0) return undefined;
  const name = !isByName && NO_PATH.test(link) ? undefined : posix.basename(toPath(link));
  const named = files.filter(({ filename }) => name !== undefined && filename === name);
  const file =
    files.find(({ asset_uri }) => asset_uri === link) ??
    (named.length > 1 ? findByOrder(link, named, { metadata, content }) : named[0]);
  return file && storedNameIn(String(file.resource_uri));
}

/** "2023/Invoice.pdf" and "2024/Invoice.pdf" are known by the order in which the text links to them. */
function findByOrder(
  link: string,
  named: readonly PlainRecord[],
  { metadata, content }: Required<NamingText>,
): PlainRecord | undefined {
  const linked = named.filter(({ asset_uri }) => asset_uri === undefined);
  if (new Set(linked.map(({ resource_uri }) => resource_uri)).size < 2) return linked[0] ?? named[0];
  const path = toPath(link);
  const paths = Array.from(referencesIn({ content, metadata }))
    .filter(({ isByName, isEmbedded }) => !isByName && !isEmbedded)
    .map((reference) => toPath(reference.link))
    .filter((each) => posix.basename(each) === posix.basename(path));
  // One of them may lead nowhere.
  return paths.length === linked.length ? linked[paths.indexOf(path)] : undefined;
}

function findNotedPage(link: string, metadata: PlainRecord): string | undefined {
  const notes = listEntities(metadata).filter(({ entity_subtype }) => entity_subtype === "markdown-note");
  const noted = notes.map(({ entity_properties }) => recordOf(entity_properties));
  const { target_uid: uid } = noted.find(({ asset_uri }) => asset_uri === link) ?? {};
  return typeof uid === "string" ? uid : undefined;
}

const listEntities = ({ component_entities: entities }: PlainRecord): PlainRecord[] =>
  Array.isArray(entities) ? entities.map(recordOf) : [];

const isMedia = (path: string): boolean =>
  /^(?:image|audio|video)\//.test(mimeTypeOfExtension(posix.extname(path).slice(1).toLowerCase()) ?? "");

import {
  MAIN_DOCUMENT,
  parseRelationshipsXml,
  ROOT_RELATIONSHIPS,
  relationshipsPathOf,
  targetOf,
} from "./relationships.ts";
import type { ReferringPart } from "./word-package.ts";

export const CONTENT_TYPES = "[Content_Types].xml";

/** What nearly all programs call the parts of a document. */
const USUAL_PATHS = {
  document: MAIN_DOCUMENT,
  core: "docProps/core.xml",
  app: "docProps/app.xml",
  styles: "word/styles.xml",
  numbering: "word/numbering.xml",
  settings: "word/settings.xml",
  comments: "word/comments.xml",
  footnotes: "word/footnotes.xml",
  endnotes: "word/endnotes.xml",
} as const;
const MEDIA_FOLDER = "word/media/";
const REFERRING_PARTS: readonly ReferringPart[] = ["document", "footnotes", "endnotes", "comments"];

/** Empty for a part that there isn't. */
type PartPaths = Readonly<Record<keyof typeof USUAL_PATHS, string>>;

/** Where a package keeps what. */
export class PackageLayout {
  readonly paths: PartPaths;
  readonly #pictures: ReadonlySet<string>;
  readonly #kinds: ReadonlyMap<string, string>;

  constructor(paths: PartPaths = USUAL_PATHS, pictures: Iterable<string> = []) {
    this.paths = paths;
    this.#pictures = new Set(pictures);
    this.#kinds = new Map([
      [CONTENT_TYPES, "content-types"],
      [ROOT_RELATIONSHIPS, "relationships"],
      ...REFERRING_PARTS.map((part) => [relationshipsPathOf(paths[part]), "relationships"] as const),
      ...Object.entries(paths).map(([part, path]) => [path, part] as const),
    ]);
  }

  /** Of a part that is read as text. Those of headers and footers have numbers in their names. */
  textKindOf(path: string): string | undefined {
    if (path.startsWith("word/header")) return "header";
    return path.startsWith("word/footer") ? "footer" : this.#kinds.get(path);
  }

  isMedia(path: string): boolean {
    return path.startsWith(MEDIA_FOLDER) || this.#pictures.has(path);
  }
}

/** Where the document has another name than usual, its package tells it, and the document itself those of its other parts. */
export async function findPackageLayout(
  isPresent: (path: string) => boolean,
  read: (path: string) => Promise<string>,
): Promise<PackageLayout> {
  if (isPresent(MAIN_DOCUMENT)) return new PackageLayout();
  const root = parseRelationshipsXml(await read(ROOT_RELATIONSHIPS), ROOT_RELATIONSHIPS);
  const document = targetOf(root, "officeDocument");
  if (!document) return new PackageLayout();
  const relationshipsOf = async (path: string) =>
    path ? parseRelationshipsXml(await read(relationshipsPathOf(path)), path) : [];
  const own = await relationshipsOf(document);
  const paths: PartPaths = {
    document,
    core: targetOf(root, "core-properties"),
    app: targetOf(root, "extended-properties"),
    styles: targetOf(own, "styles"),
    numbering: targetOf(own, "numbering"),
    settings: targetOf(own, "settings"),
    comments: targetOf(own, "comments"),
    footnotes: targetOf(own, "footnotes"),
    endnotes: targetOf(own, "endnotes"),
  };
  const ofNotes = [paths.footnotes, paths.endnotes, paths.comments].map(relationshipsOf);
  const all = [own, ...(await Promise.all(ofNotes))].flat();
  const pictures = all.filter(({ type, isExternal }) => type.endsWith("/image") && !isExternal);
  return new PackageLayout(
    paths,
    pictures.map(({ normalizedTarget }) => normalizedTarget),
  );
}

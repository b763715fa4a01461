import { stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ArchivedSourceFile } from "../../framework/source-archive.ts";
import { haveSameBytes } from "../../pipeline/repairs/have-same-bytes.ts";
import { checksumOfFile } from "./checksum-of-file.ts";
import type { EarlierSource } from "./earlier-source.ts";
import { CONTENT, FileMatches, type FilePair, PLACE, PLAIN_NAME, type SourceFile } from "./file-matches.ts";
import { pathWithin, placeOf } from "./place-of.ts";
import { tellApart } from "./tell-apart.ts";
import { type TitledFile, titleFiles } from "./title-files.ts";

export interface DocumentKind {
  /** The name of the file whose document is called so in the vault. */
  readonly nameOf: (uid: string) => string;
  /** What a document is called after its file. In a folder, this has its whole path. */
  readonly toTitle: (fileName: string) => string;
}

export interface NamedDocument extends ArchivedSourceFile {
  /** What people know it by. */
  readonly title: string;
}

export interface DocumentInFolder extends ArchivedSourceFile {
  /** From the chosen folder down. */
  readonly relativePath: string;
}

interface ChosenDocument extends ArchivedSourceFile, SourceFile {
  readonly path: string;
}

/** Without a path, nobody knows where it lay. */
interface EarlierDocument extends TitledFile {
  readonly title: string;
}

interface FoundDocument {
  /** Nothing for a new one. */
  readonly name: string | undefined;
  /** Nothing where it is called by its place in the folder of the source. */
  readonly title?: string;
}

const READ_AT_ONCE = 4;

/**
 * Names chosen files, each of which is one document, as the archive will keep them; the names of their blocks are made of
 * that. An earlier document keeps its name, and another gets the next free one.
 */
export async function nameDocuments(
  files: readonly ArchivedSourceFile[],
  kind: DocumentKind,
  context: PluginContext,
): Promise<readonly NamedDocument[]> {
  const { earlierSource, fsApi } = context;
  if (!earlierSource) {
    const titles = titleFiles(
      files.map(({ name: fileName, sourcePath }) => ({ fileName, path: placeOf(sourcePath, fsApi) })),
      [],
      kind.toTitle,
    );
    return tellApart(files).map((file, index) => ({ ...file, title: titles[index]! }));
  }
  earlierSource.noteNamed();
  if (earlierSource.isCopy) return describeCopies(files, earlierSource, kind);
  const chosen = await describeChosen(files, context);
  const folder = await findFolder(earlierSource);
  const earlier = listDocuments(earlierSource, kind);
  const matches = await matchDocuments(chosen, earlier);
  const others = tellApart(
    chosen.filter((file) => !matches.get(file)).map((file) => withPlaceIn(folder, file)),
    [...earlier, ...earlierSource.files].map(({ name }) => name),
  );
  const titles = titleChosen(chosen, earlier, matches, kind);
  return chosen.map((file, index) => {
    const known = matches.get(file);
    if (known) return { ...file, name: known.name, title: titles[index]! };
    const other = others.shift()!;
    return { ...other, title: folder === undefined ? titles[index]! : kind.toTitle(other.name) };
  });
}

/**
 * Of the documents in a folder that isn't the source's own, those that the vault has already, by their paths from there down. They
 * keep their names, though somebody may have copied them since.
 */
export async function findDocuments(
  folder: string,
  files: readonly DocumentInFolder[],
  kind: DocumentKind,
  context: PluginContext,
): Promise<ReadonlyMap<string, FoundDocument>> {
  const { earlierSource } = context;
  if (!earlierSource || earlierSource.goesByPlace(earlierSource.findPlace(folder))) return new Map();
  const chosen = await describeChosen(files, context);
  const earlier = listDocuments(earlierSource, kind);
  const matches = await matchDocuments(chosen, earlier);
  const titles = earlierSource.isMadeOfFiles() ? titleChosen(chosen, earlier, matches, kind) : undefined;
  return new Map(
    chosen.map((file, index) => [
      files[index]!.relativePath,
      { name: matches.get(file)?.name, ...(titles && { title: titles[index]! }) },
    ]),
  );
}

const titleChosen = (
  chosen: readonly ChosenDocument[],
  earlier: readonly EarlierDocument[],
  matches: FileMatches<ChosenDocument, EarlierDocument>,
  { toTitle }: DocumentKind,
): readonly string[] =>
  titleFiles(
    chosen.map((file) => ({ fileName: file.name, path: file.path, earlier: matches.get(file) })),
    earlier,
    toTitle,
  );

const describeChosen = (
  files: readonly ArchivedSourceFile[],
  context: PluginContext,
): Promise<ChosenDocument[]> =>
  mapConcurrently(files, READ_AT_ONCE, async (file) => ({
    ...file,
    path: context.earlierSource!.findPlace(file.sourcePath),
    checksum: await checksumOfFile(file, context),
  }));

/** A document is an earlier one only at the same path, or with the same content. */
async function matchDocuments(
  chosen: readonly ChosenDocument[],
  earlier: readonly EarlierDocument[],
): Promise<FileMatches<ChosenDocument, EarlierDocument>> {
  const matches = new FileMatches(chosen, earlier);
  const checksums = new Set(earlier.map(({ checksum }) => checksum));
  // When a document was copied and then edited, the copy is another one. When two have changed places, each is the one that
  // has its text.
  const atPlace = matches.pairsBy(PLACE);
  matches.take(
    atPlace.filter((pair) => {
      const { checksum } = pair.chosen;
      return checksum === pair.earlier.checksum || !checksums.has(checksum);
    }),
  );
  matches.take(matches.pairsBy(CONTENT));
  matches.take(atPlace);
  const namesakes = matches.pairsBy(PLAIN_NAME).filter(({ earlier: { checksum } }) => checksum === undefined);
  const copies = await mapConcurrently(namesakes, READ_AT_ONCE, async (pair) =>
    (await isCopy(pair)) ? [pair] : [],
  );
  matches.take(copies.flat());
  return matches;
}

/** Of what lies in the folder of the source, no checksum is noted. */
async function isCopy({ chosen, earlier }: FilePair<ChosenDocument, EarlierDocument>): Promise<boolean> {
  if (earlier.path === undefined) return false;
  return haveSameBytes(chosen.sourcePath, earlier.path).catch(() => false);
}

/** Nothing for a source that was made of files. */
async function findFolder(source: EarlierSource): Promise<string | undefined> {
  const { place } = source;
  if (place === "") return undefined;
  const isFolder = await stat(place).then(
    (stats) => stats.isDirectory(),
    () => source.findFolderName() !== undefined,
  );
  return isFolder ? place : undefined;
}

/**
 * A new document of a source that follows a folder is called as the next update finds it there. One from elsewhere must not
 * take the name of one that the folder gets later.
 */
function withPlaceIn(folder: string | undefined, file: ChosenDocument): ChosenDocument {
  if (folder === undefined) return file;
  const { name, path } = file;
  const isWithin = isInside(folder, path);
  return { ...file, name: isWithin ? pathWithin(folder, path) : `${basename(dirname(path))}/${name}` };
}

function listDocuments(source: EarlierSource, { nameOf }: DocumentKind): EarlierDocument[] {
  const notes = new Map(source.files.map((file) => [file.name, file]));
  return source.listRoots().map(({ uid, title, checksum }) => {
    const name = nameOf(uid);
    return { name, title, path: findPath(name, source), checksum: checksum ?? undefined, ...notes.get(name) };
  });
}

/** Where the file of a document lies for which nothing is noted: it may be the one of which the source was made. */
function findPath(name: string, { folders, place }: EarlierSource): string | undefined {
  const folder = folders.find((each) => name.startsWith(each.name));
  if (folder) return join(folder.path, name.slice(folder.name.length));
  if (place === "") return undefined;
  return basename(place).normalize("NFC") === name.normalize("NFC") ? place : join(place, name);
}

/** What the archive has of documents bears their names already. Where nobody knows its file, each keeps its title. */
function describeCopies<File extends ArchivedSourceFile>(
  files: readonly File[],
  source: EarlierSource,
  kind: DocumentKind,
): readonly (File & NamedDocument)[] {
  const earlier = listDocuments(source, kind);
  const documents = new Map(earlier.map((document) => [document.name, document]));
  const placed = files.flatMap(({ name }) => {
    const document = documents.get(name);
    if (document?.path === undefined) return [];
    return [{ name, fileName: basename(document.path), path: document.path, earlier: document }];
  });
  const found = titleFiles(placed, earlier, kind.toTitle);
  const titles = new Map(placed.map(({ name }, index) => [name, found[index]!]));
  return files.map((file) => ({
    ...file,
    title: titles.get(file.name) ?? documents.get(file.name)?.title ?? kind.toTitle(file.name),
  }));
}

import { stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ArchivedSourceFile } from "../../framework/source-archive.ts";
import { checksumOfFile } from "./checksum-of-file.ts";
import type { EarlierSource } from "./earlier-source.ts";
import { CONTENT, FileMatches, PLACE, PLAIN_NAME } from "./file-matches.ts";
import {
  type ChosenDocument,
  type DocumentParser,
  type EarlierDocument,
  findNewVersions,
} from "./find-new-versions.ts";
import { pathWithin, placeOf } from "./place-of.ts";
import { tellApart } from "./tell-apart.ts";
import { titleFiles } from "./title-files.ts";

export interface DocumentKind {
  readonly parser: DocumentParser;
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

interface FoundDocument {
  /** Nothing for a new one. */
  readonly name: string | undefined;
  readonly title: string;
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
  const earlier = listDocuments(earlierSource, kind, folder);
  const matches = await matchDocuments(chosen, earlier, kind, context);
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
 * For a source that is made of chosen files, what the documents in a folder are called there, by their paths. Those that it
 * has already keep their names, though the folder may have been copied or renamed since.
 */
export async function findDocuments(
  files: readonly DocumentInFolder[],
  kind: DocumentKind,
  context: PluginContext,
): Promise<ReadonlyMap<string, FoundDocument>> {
  const { earlierSource, fsApi } = context;
  if (earlierSource?.isCopy) {
    const copies = files.map((file) => ({ ...file, name: file.relativePath }));
    const titled = describeCopies(copies, earlierSource, kind);
    return new Map(titled.map((file) => [placeOf(file.sourcePath, fsApi), file]));
  }
  if (!earlierSource?.isMadeOfFiles()) return new Map();
  const chosen = await describeChosen(files, context);
  const earlier = listDocuments(earlierSource, kind);
  const matches = await matchDocuments(chosen, earlier, kind, context);
  const titles = titleChosen(chosen, earlier, matches, kind);
  return new Map(
    chosen.map((file, index) => [file.path, { name: matches.get(file)?.name, title: titles[index]! }]),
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
    path: placeOf(file.sourcePath, context.fsApi),
    checksum: await checksumOfFile(file, context),
  }));

async function matchDocuments(
  chosen: readonly ChosenDocument[],
  earlier: readonly EarlierDocument[],
  { parser }: DocumentKind,
  context: PluginContext,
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
  matches.take(await findNewVersions(matches.pairsBy(PLAIN_NAME), parser, context));
  return matches;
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

function listDocuments(source: EarlierSource, { nameOf }: DocumentKind, folder?: string): EarlierDocument[] {
  const notes = new Map(source.files.map((file) => [file.name, file]));
  return source.listRoots().map(({ uid, title, checksum }) => {
    const name = nameOf(uid);
    const path = folder === undefined ? undefined : join(folder, name);
    return { uid, name, title, path, checksum: checksum ?? undefined, ...notes.get(name) };
  });
}

/** What the archive has of documents bears their names already. Where nobody knows its file, each keeps its title. */
function describeCopies(
  files: readonly ArchivedSourceFile[],
  source: EarlierSource,
  kind: DocumentKind,
): readonly NamedDocument[] {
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

import { stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ArchivedSourceFile } from "../../framework/source-archive.ts";
import { checksumOfFile } from "./checksum-of-file.ts";
import type { EarlierSource } from "./earlier-source.ts";
import { CONTENT, FileMatches, isRenamed, PLACE, PLAIN_NAME } from "./file-matches.ts";
import {
  type ChosenDocument,
  type DocumentParser,
  type EarlierDocument,
  findNewVersions,
} from "./find-new-versions.ts";
import { pathWithin, placeOf } from "./place-of.ts";
import { tellApart } from "./tell-apart.ts";

export interface DocumentKind {
  readonly parser: DocumentParser;
  /** The name of the file whose document is called so in the vault. */
  readonly nameOf: (uid: string) => string;
}

export interface NamedDocument extends ArchivedSourceFile {
  readonly isKnown?: boolean;
  /** What the file of a known document is called by now, if that is quite another name. */
  readonly renamedTo?: string;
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
  const { earlierSource } = context;
  if (!earlierSource) return tellApart(files);
  earlierSource.noteNamed();
  if (earlierSource.isCopy) return files.map((file) => describeCopy(file, earlierSource));
  const chosen = await describeChosen(files, context);
  const folder = await findFolder(earlierSource);
  const earlier = listDocuments(earlierSource, kind, folder);
  const matches = await matchDocuments(chosen, earlier, kind, context);
  const others = tellApart(
    chosen.filter((file) => !matches.get(file)).map((file) => withPlaceIn(folder, file)),
    [...earlier, ...earlierSource.files].map(({ name }) => name),
  );
  return chosen.map((file) => {
    const known = matches.get(file);
    return known ? describeKnown(file, known.name, file.name) : others.shift()!;
  });
}

/**
 * Of the files in a chosen folder, those that are documents of a source made of chosen files: their names there, by their
 * paths. The folder may have been copied or renamed since.
 */
export async function findKnownDocuments(
  files: readonly ArchivedSourceFile[],
  kind: DocumentKind,
  context: PluginContext,
): Promise<ReadonlyMap<string, string>> {
  const { earlierSource } = context;
  if (!earlierSource?.isMadeOfFiles() || earlierSource.isCopy) return new Map();
  const chosen = await describeChosen(files, context);
  const matches = await matchDocuments(chosen, listDocuments(earlierSource, kind), kind, context);
  return new Map(
    chosen.flatMap((file) => {
      const known = matches.get(file);
      return known ? [[file.path, known.name]] : [];
    }),
  );
}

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
  return source.listRoots().map(({ uid, checksum }) => {
    const name = nameOf(uid);
    const path = folder === undefined ? undefined : join(folder, name);
    return { uid, name, path, checksum: checksum ?? undefined, ...notes.get(name) };
  });
}

/** What the archive has of a document bears its name already. */
function describeCopy(file: ArchivedSourceFile, { files }: EarlierSource): NamedDocument {
  const noted = files.find(({ name }) => name === file.name);
  return describeKnown(file, file.name, basename(noted?.path ?? file.name));
}

function describeKnown(file: ArchivedSourceFile, name: string, ownName: string): NamedDocument {
  return { ...file, name, isKnown: true, ...(isRenamed(name, ownName) && { renamedTo: ownName }) };
}

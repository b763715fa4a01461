import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type {
  Recognition,
  RecognitionRequest,
  SortedExports,
} from "../../../../../shared/imports/recognition.ts";
import { findArchive } from "../archives/find-archive.ts";
import type { ExportNode } from "./export-node.ts";
import { findProgramFolder } from "./find-program-folder.ts";
import type { Proof } from "./identify.ts";
import { lookAtPath } from "./look-at-path.ts";
import { proveFiles } from "./prove-files.ts";
import { findRefusal, type Proofs, recogniseExport, type Wanted } from "./recognise-export.ts";
import { recogniseKinds } from "./recognise-kinds.ts";
import { sortExports } from "./sort-exports.ts";

const IMPORTERS: readonly Wanted[] = IMPORTABLE_DATASOURCES.map(({ id, name, importer }) => ({
  ...importer,
  id,
  name,
}));

/** The latest downloads, when all of them were chosen. */
const MOST_ARCHIVES = 25;

/** Finds out what the paths hold for one importer, or why there is nothing. Reads whole folders: for threads of their own. */
export async function recognise({ paths, kind }: RecognitionRequest): Promise<Recognition> {
  const importer = IMPORTERS.find(({ id }) => id === kind);
  if (!importer) throw new Error(`Nothing here imports "${kind}"`);
  const { chosen, damaged, proofs } = await lookAt(paths.map((path) => findProgramFolder(path, [importer])));
  if (chosen.length === 0)
    return { exports: [], obstacle: damaged[0]?.reason ?? "There is nothing at this path." };
  const found = recogniseExport(chosen, importer, proofs);
  if (found.exports.length > 0 || !chosen.every(({ isDirectory, isArchive }) => isDirectory && !isArchive)) {
    return found;
  }
  // Whoever chooses the folder of all downloads means what is packed in it.
  const packed = await lookAt(listArchivesIn(chosen));
  const inArchives = recogniseExport(packed.chosen, importer, packed.proofs);
  return inArchives.exports.length > 0 ? { exports: inArchives.exports.map(withoutLeftOut) } : found;
}

/** Finds out what each of the paths is. For threads of their own, as well. */
export async function sortOut(paths: readonly string[]): Promise<SortedExports> {
  const { chosen, damaged, proofs } = await lookAt(paths.map((path) => findProgramFolder(path, IMPORTERS)));
  const { exports, refused } = sortExports(chosen, IMPORTERS, proofs);
  return { exports, refused: [...refused, ...damaged] };
}

/** Whose export an archive is, or why it is none, as far as its names and its content leave no doubt. */
export async function recogniseArchive(
  zipPath: string,
): Promise<{ readonly pluginId: string } | { readonly refusal: string } | null> {
  const { chosen, proofs } = await lookAt([zipPath]);
  const [archive] = chosen;
  if (!archive) return null;
  const { exports } = sortExports([archive], IMPORTERS, proofs);
  if (exports.length > 1) {
    const names = [...new Set(exports.flatMap(({ kinds }) => kinds))].join(", ");
    return { refusal: `It holds several exports, which can only be imported one by one: ${names}` };
  }
  const { likely, isCertain } = recogniseKinds(archive, IMPORTERS, proofs);
  const [only, ...others] = likely;
  if (only) return others.length === 0 && isCertain ? { pluginId: only.id } : null;
  const refusal = findRefusal([archive], proofs);
  return refusal === undefined ? null : { refusal };
}

const withoutLeftOut = <Found extends { readonly leftOut?: unknown }>({ leftOut: _, ...found }: Found) =>
  found;

function listArchivesIn(folders: readonly ExportNode[]): string[] {
  return folders
    .flatMap(({ children = [] }) => children)
    .filter(({ name }) => /\.zip$/i.test(name))
    .toSorted((one, other) => Number(other.updatedAt) - Number(one.updatedAt))
    .slice(0, MOST_ARCHIVES)
    .map(({ path }) => path);
}

async function lookAt(paths: readonly string[]) {
  const chosen: ExportNode[] = [];
  const damaged: { name: string; reason: string }[] = [];
  const proofs = new Map<string, Proof>();
  for (const path of paths) {
    const name = path.split(/[\\/]/).findLast(Boolean) ?? path;
    try {
      const node = await lookAtPath(path);
      if (!node) continue;
      chosen.push(node);
      for (const [file, proof] of await proveFiles(node)) proofs.set(file, proof);
    } catch (error) {
      if (!findArchive(path)) throw error;
      const reason = `“${name}” can't be opened. It may be damaged, or not wholly downloaded.`;
      damaged.push({ name, reason });
    }
  }
  return { chosen, damaged, proofs: proofs as Proofs };
}

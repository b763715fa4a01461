/*
 * Turns chosen paths into exports that can be imported, along with the files that can't come in
 * and why. One entry point asks on behalf of a single importer, the other sorts the paths among
 * all importers. Both first open the paths through the same look, which also gathers the findings
 * by which importers later know their files. Archives lying inside chosen folders are opened in a
 * second look, after the first. Paths that can't be read mostly become refusals instead of
 * exceptions.
 */
import { basename, sep } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { CLAUDE } from "../../../../../shared/datasources/sources/claude.ts";
import type {
  RecognisedExport,
  Recognition,
  RecognitionRequest,
  RefusedFiles,
  SortedExports,
} from "../../../../../shared/imports/recognition.ts";
import { advise, type Refusal } from "../../../../../shared/imports/refusal.ts";
import { SystemCapabilities } from "../../../services/platform-capabilities/system-capabilities.ts";
import { findArchive } from "../archives/find-archive.ts";
import { nameOfPart } from "../plugins/claude/export-parts.ts";
import { type ExportNode, listFiles } from "./export-node.ts";
import { findProgramFolder } from "./find-program-folder.ts";
import { findShownFiles } from "./find-shown-files.ts";
import { type GatheredParts, gatherParts, gatherPartsBelow } from "./gather-parts.ts";
import type { Proof } from "./identify.ts";
import { lookAtPath } from "./look-at-path.ts";
import type { Findings, Wanted } from "./own-files.ts";
import { proveFiles } from "./prove-files.ts";
import { explainOthers, recogniseExport, sumUp } from "./recognise-export.ts";
import { refuseLargeFile } from "./refuse-large-file.ts";
import type { OpenedArchives } from "./share-out.ts";
import { sortExports } from "./sort-exports.ts";

/**
 * The spread comes first, so the id and name of the datasource win over any the importer brings
 * along.
 */
const IMPORTERS: readonly Wanted[] = IMPORTABLE_DATASOURCES.map(({ id, name, importer }) => ({
  ...importer,
  id,
  name,
}));

/** Somebody may have chosen all downloads of ten years. */
const PATIENCE_MS = 10_000;

const NOTHING_THERE = advise("There is nothing at this path.", "Choose the file or folder anew.");
const NOT_ALLOWED: Refusal = {
  reason: "macOS doesn’t let Kestrune read this yet.",
  nextStep: { type: "allow-access" },
};

/** Finds out what the paths hold for one importer, or why there is nothing. Reads whole folders: for threads of their own. */
export async function recognise({ paths, kind }: RecognitionRequest): Promise<Recognition> {
  // An unknown kind is a mistake of the caller and throws, whereas anything wrong with the paths
  // comes back as a result.
  const importer = IMPORTERS.find(({ id }) => id === kind);
  if (!importer) throw new Error(`Nothing here imports "${kind}"`);
  const { chosen, unreadable, findings } = await lookAt(
    paths.map((path) => findProgramFolder(path, [importer])),
  );
  // Paths that don't exist are skipped without a refusal, so an empty list of unreadable ones here
  // means nothing was found.
  if (chosen.length === 0) return { exports: [], obstacle: unreadable[0] ?? NOTHING_THERE };
  const found = refuseLargeFile(await recogniseChosen(chosen, importer, findings), importer);
  const [only, ...others] = found.exports;
  // Unreadable paths are told of only beside a single export. An obstacle set for size has no
  // exports and passes through here unchanged.
  if (!only || others.length > 0 || unreadable.length === 0) return found;
  return { exports: [{ ...only, refused: [...(only.refused ?? []), ...unreadable] }] };
}

/**
 * Tries three readings in turn: a download in parts, an export lying open in what was chosen, and
 * at last the archives packed in the chosen folders. The last costs the most, so it happens only
 * when the others gave nothing and every choice is a plain folder.
 */
async function recogniseChosen(
  chosen: readonly ExportNode[],
  importer: Wanted,
  findings: Findings,
): Promise<Recognition> {
  const { id: kind } = importer;
  const inParts = await recogniseParts(chosen, { kind, findings });
  if (inParts) return inParts;
  const found = tellWhy(recogniseExport(chosen, importer, findings), chosen, { kind, findings });
  if (found.exports.length > 0 || !chosen.every(({ isDirectory, isArchive }) => isDirectory && !isArchive)) {
    return found;
  }
  // Whoever chooses the folder of all downloads means what is packed in it.
  const packed = await lookAt(chosen.flatMap(listArchivesIn), performance.now() + PATIENCE_MS);
  const { exports } = recogniseExport(packed.chosen, importer, packed.findings);
  const [only, ...others] = exports;
  if (!only) return found;
  // The export may be the archive itself or something inside it, and either counts as within.
  const archive = packed.chosen.find((each) => isWithin(only, each));
  if (others.length > 0 || !archive) return { exports: exports.map(withoutRefused) };
  // Asked again of this one archive, so that its refused files don't include those of the other
  // archives opened with it.
  const [itself] = recogniseExport([archive], importer, packed.findings).exports;
  // The archive's own file has the archive's path and so counts as taken. Other archives in the
  // folder are still listed as files left out.
  const beside = explainOthers(listOthers(chosen, [archive]), chosen, findings);
  return { exports: [{ ...only, refused: [...beside, ...(itself?.refused ?? [])] }] };
}

/**
 * The separator keeps neighbours with a common beginning apart: "/d/mail2/a" is not within
 * "/d/mail", though its path starts with it.
 */
const isWithin = ({ path }: Pick<ExportNode, "path">, place: ExportNode): boolean =>
  path === place.path || path.startsWith(`${place.path}${sep}`);

const listOthers = (chosen: readonly ExportNode[], taken: readonly ExportNode[]): readonly ExportNode[] =>
  chosen.flatMap(listFiles).filter((file) => !taken.some((each) => isWithin(file, each)));

/** Whoever chooses a folder in which the parts of a download lie, at any depth, means all of them. */
async function recogniseParts(
  chosen: readonly ExportNode[],
  { kind, findings }: { readonly kind: string; readonly findings: Findings },
): Promise<Recognition | undefined> {
  if (kind !== CLAUDE.id) return undefined;
  // First the choices themselves are taken as the parts. Only if they don't fit together are the
  // folders below them searched.
  const together = gatherParts(chosen, findings);
  const tellOthers = ({ parts, lists }: GatheredParts) =>
    explainOthers(listOthers(chosen, [...parts, ...lists]), chosen, findings);
  if (together) return { exports: [{ ...describeParts(together), refused: tellOthers(together) }] };
  const folders = chosen.filter(({ isDirectory, isArchive }) => isDirectory && !isArchive);
  // Only archives named like a part are opened, which is why this look has no deadline.
  const packed = await lookAt(folders.flatMap(listArchivesIn).filter((path) => nameOfPart(basename(path))));
  const archives = new Map(packed.chosen.map((archive) => [archive.path, archive]));
  const proofs = new Map([...findings.proofs, ...packed.findings.proofs]);
  const found = chosen.flatMap((each) => gatherPartsBelow(each, archives, { proofs }));
  const exports = found.map(({ folder, gathered }) => {
    // An archive that holds nothing else is imported as it is.
    const place = found.length === 1 ? chosen.find(({ isArchive }) => isArchive) : undefined;
    return describeParts(gathered, folder.isArchive ? (place ?? folder) : undefined);
  });
  const [only, ...others] = exports;
  if (!only) return undefined;
  return { exports: others.length > 0 ? exports : [{ ...only, refused: tellOthers(found[0]!.gathered) }] };
}

/**
 * Describes the gathered parts as one export. Without a place, the first part lends its path and
 * name, and three parts give three entries in files, while a single part gives none. With a place,
 * the files are left out, since the archive is imported whole. The contents count all parts either
 * way.
 */
function describeParts({ parts }: GatheredParts, place?: ExportNode): RecognisedExport {
  const { children: _, isDirectory, isArchive = false, ...itself } = place ?? parts[0]!;
  const files = parts.map(({ children: __, ...part }) => part);
  // An opened archive is a directory to the code that walks it, but is reported as packed and not
  // as a directory.
  return {
    ...itself,
    isDirectory: isDirectory && !isArchive,
    isPacked: isArchive,
    isCertain: true,
    isUnmistakable: true,
    isProven: true,
    contents: sumUp(parts.flatMap(listFiles)),
    ...(!place && files.length > 1 && { files }),
  };
}

/** What no kind takes needs other words than what is left out for this one. */
function tellWhy(
  found: Recognition,
  chosen: readonly ExportNode[],
  { kind, findings }: { readonly kind: string; readonly findings: Findings },
): Recognition {
  const [only] = found.exports;
  if (!only?.refused || !chosen.every(({ isDirectory }) => isDirectory)) return found;
  const { exports, refused } = sortExports(chosen, IMPORTERS, findings);
  // The wording is replaced only if sorting by all importers also ends in one export, and this
  // kind is among its candidates. Otherwise the refusals would belong to a different division of
  // the files.
  const isAll = exports.length === 1 && exports[0]!.kinds.includes(kind) && refused.length > 0;
  return isAll ? { exports: [{ ...only, refused }] } : found;
}

/** Finds out what each of the paths is, and where each file belongs. For threads of their own, as well. */
export async function sortOut(paths: readonly string[]): Promise<SortedExports> {
  const { chosen, unreadable, findings } = await lookAt(
    paths.map((path) => findProgramFolder(path, IMPORTERS)),
  );
  const folders = chosen.filter(({ isDirectory, isArchive }) => isDirectory && !isArchive);
  // The clock starts only now, so time spent on the chosen paths themselves doesn't shorten the
  // time for archives.
  const packed = await lookAt(folders.flatMap(listArchivesIn), performance.now() + PATIENCE_MS);
  const archives: OpenedArchives = new Map(packed.chosen.map((archive) => [archive.path, archive]));
  const proofs = new Map([...findings.proofs, ...packed.findings.proofs]);
  // Without a set from the first look there is none at all, but a missing one from the archives
  // counts as empty.
  const shownInNotes =
    findings.shownInNotes && new Set([...findings.shownInNotes, ...(packed.findings.shownInNotes ?? [])]);
  const sorted = sortExports(chosen, IMPORTERS, { proofs, shownInNotes }, archives);
  // The first folder speaks for all unseen archives. It exists whenever the count is above zero,
  // as these paths come from the folders alone.
  const unseen = packed.unseenCount > 0 ? [explainUnseen(folders[0]!, packed.unseenCount)] : [];
  return { ...sorted, refused: [...sorted.refused, ...unseen, ...unreadable] };
}

function explainUnseen({ name }: ExportNode, fileCount: number): RefusedFiles {
  const refusal =
    fileCount === 1
      ? advise(
          "1 archive comes in only as a file, as there was no time to look into it.",
          "Drop it by itself.",
        )
      : advise(
          `${fileCount.toLocaleString("en")} archives come in only as files, as there was no time to look into them.`,
          "Drop them by themselves.",
        );
  return { name, ...refusal, fileCount };
}

const withoutRefused = ({ refused: _, ...found }: RecognisedExport): RecognisedExport => found;

/**
 * Within a folder the newest come first, so that a deadline leaves out the oldest.
 */
const listArchivesIn = (folder: ExportNode): string[] =>
  listFiles(folder)
    .filter(({ name }) => /\.zip$/i.test(name))
    .toSorted((one, other) => Number(other.updatedAt) - Number(one.updatedAt))
    .map(({ path }) => path);

interface Looked {
  readonly chosen: readonly ExportNode[];
  readonly unreadable: readonly RefusedFiles[];
  readonly findings: Findings;
  /** So many paths there was no time for. */
  readonly unseenCount: number;
}

/**
 * Opens the paths one after another and merges what is found out about them. Without a deadline it
 * looks at every path.
 */
async function lookAt(paths: readonly string[], until = Number.POSITIVE_INFINITY): Promise<Looked> {
  const chosen: ExportNode[] = [];
  const unreadable: RefusedFiles[] = [];
  const proofs = new Map<string, Proof>();
  let shownInNotes: ReadonlySet<string> | undefined = new Set<string>();
  let unseenCount = 0;
  for (const path of paths) {
    // Checked only between paths: an archive already begun is read to its end, and each later one
    // is just counted.
    if (performance.now() > until) {
      unseenCount += 1;
      continue;
    }
    // Empty segments are passed over, so "/home/Downloads/" gives "Downloads". A bare "/" has no
    // segment and stays as it is.
    const name = path.split(/[\\/]/).findLast(Boolean) ?? path;
    try {
      const node = await lookAtPath(path);
      // This must come before the check for a missing node, or a path that macOS withholds would
      // pass for one that isn't there.
      if (isRefusedByMac(path, node)) {
        unreadable.push({ name, ...NOT_ALLOWED, fileCount: 1 });
        continue;
      }
      if (!node) continue;
      // Whoever lets a download's link grow old gets a page in its place.
      if (!node.isDirectory && /\.zip$/i.test(name)) {
        unreadable.push({ name, ...explainDamage(name), fileCount: 1 });
        continue;
      }
      chosen.push(node);
      for (const [file, proof] of await proveFiles(node)) proofs.set(file, proof);
      const shown = await findShownFiles(node);
      // One node without a set makes the merged set undefined for good, whatever later nodes show.
      shownInNotes = shown && shownInNotes && new Set([...shownInNotes, ...shown]);
    } catch (error) {
      const isRefused = isRefusedByMac(path);
      // Only failures explained by macOS or by an archive become refusals. Anything else is
      // unexpected and ends the whole look.
      if (!isRefused && !findArchive(path)) throw error;
      unreadable.push({ name, ...(isRefused ? NOT_ALLOWED : explainDamage(name)), fileCount: 1 });
    }
  }
  return { chosen, unreadable, findings: { proofs, shownInNotes }, unseenCount };
}

const explainDamage = (name: string): Refusal =>
  advise(`“${name}” can’t be opened. It may be damaged, or not wholly downloaded.`, "Download it again.");

/** What the user hasn't allowed yet looks like an empty folder, or can't even be looked at. */
function isRefusedByMac(path: string, node?: ExportNode): boolean {
  if (process.platform !== "darwin" || node?.isArchive) return false;
  // A folder with children and an empty file need no question. An empty folder, a file with
  // content and a missing node are all asked about.
  const isReadable = node?.isDirectory ? node.children!.length > 0 : node?.size === 0;
  // For a path inside an archive, permission hangs on the zip file itself.
  return !isReadable && SystemCapabilities.isRefused(findArchive(path)?.zipPath ?? path);
}

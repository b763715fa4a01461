/*
 * Sorts a mixed choice of files and folders into imports, refusals and a price for each possible
 * kind. Parts of one split download are taken out first; each folder left over is then shared out
 * among the importers, and each single file is matched to the kinds that may read it. Everything
 * collects in the private fields of a Sorter made for one call. Refusals of unreadable single
 * files wait until the end, because they are worded by group, and prices come last, because they
 * count what the finished exports have taken.
 */
import { relative, sep } from "node:path";
import { FILESYSTEM } from "../../../../../shared/datasources/sources/filesystem.ts";
import type {
  PossibleKind,
  RefusedFiles,
  SortedExport,
  SortedExports,
} from "../../../../../shared/imports/recognition.ts";
import {
  advise,
  isPackedOtherwise,
  NEEDS_FOLDER,
  type Refusal,
  refuseFile,
} from "../../../../../shared/imports/refusal.ts";
import { explainRefusal, explainUnpacked, nameEndings, nameFiles } from "./explain-refusal.ts";
import { type ExportNode, listFiles } from "./export-node.ts";
import { gatherParts, OLDER_PART } from "./gather-parts.ts";
import { type Findings, isOfAnyFiles, isOfDocuments, takeOwnFiles, type Wanted } from "./own-files.ts";
import { recogniseKinds } from "./recognise-kinds.ts";
import { type OpenedArchives, type Remainder, type Share, shareOut } from "./share-out.ts";

/** Makes single imports of whatever was chosen together, and says why some of it stays out. */
export const sortExports = (
  chosen: readonly ExportNode[],
  importers: readonly Wanted[],
  findings: Findings = { proofs: new Map() },
  archives?: OpenedArchives,
): SortedExports => new Sorter(importers, findings).sort(chosen, archives);

/**
 * Up to three files with the same refusal are told one by one; from the fourth on they share a
 * single line.
 */
const MOST_NAMED = 3;

/** Whether there is more to say than that nothing here reads it. */
function isKnownRefusal(node: ExportNode, { proofs }: Findings, isInArchive = false): boolean {
  // A proof may also speak for a file, so only one that carries a refusal counts here.
  const proof = proofs.get(node.path);
  const isTold = proof !== undefined && "refusal" in proof;
  return isTold || node.isDirectory || isPackedOtherwise(node.name, isInArchive);
}

/**
 * The lists only grow, so a second sort on the same instance would repeat the results of the
 * first.
 */
class Sorter {
  readonly #importers: readonly Wanted[];
  readonly #findings: Findings;
  readonly #exports: SortedExport[] = [];
  readonly #refused: RefusedFiles[] = [];
  /** Single files that no import takes. */
  readonly #unreadable: ExportNode[] = [];
  /** Single files go together by what they are. */
  readonly #filesByKind = new Map<string, SortedExport>();

  constructor(importers: readonly Wanted[], findings: Findings) {
    this.#importers = importers;
    this.#findings = findings;
  }

  sort(chosen: readonly ExportNode[], archives: OpenedArchives | undefined): SortedExports {
    // This must come before the loop, or the parts would be sorted once more as folders and files
    // of their own. The filter compares by identity, so it relies on getting back the very nodes
    // that were chosen.
    const gathered = this.#takeParts(chosen);
    for (const node of chosen.filter((each) => !gathered.includes(each))) {
      if (node.isDirectory) this.#sortFolder(node, archives);
      else this.#sortFile(node);
    }
    // Grouped files come after all other exports, in the order in which their kinds first turned
    // up.
    const exports = [...this.#exports, ...this.#filesByKind.values()];
    return {
      exports,
      refused: this.#joinRefused(),
      possibleKinds: this.#priceKinds(chosen, exports, archives),
    };
  }

  /** Gives what belongs to an export that was downloaded in parts. */
  #takeParts(chosen: readonly ExportNode[]): readonly ExportNode[] {
    const gathered = gatherParts(chosen, this.#findings);
    // Without an importer of that kind nothing is taken here, and the parts go through the loop
    // like anything else.
    if (!gathered || !this.#importers.some(({ id }) => id === gathered.kind)) return [];
    const { kind, parts, olderParts, lists } = gathered;
    // The lists count as files of the export, but only the parts are handed on as paths. The name
    // is that of the first part, so there has to be at least one.
    this.#exports.push({
      paths: parts.map(({ path }) => path),
      name: parts[0]!.name,
      kinds: [kind],
      possibleKinds: [{ kind, leftOutCount: 0 }],
      isGuess: false,
      fileCount: [...parts, ...lists].flatMap(listFiles).length,
    });
    for (const part of olderParts) {
      this.#refused.push({ name: part.name, ...OLDER_PART, fileCount: listFiles(part).length });
    }
    // Older parts and lists are given back too, since they are dealt with and must not reach the
    // loop.
    return [...parts, ...olderParts, ...lists];
  }

  #sortFolder(folder: ExportNode, archives: OpenedArchives | undefined): void {
    const { shares, remainders } = shareOut(folder, this.#importers, this.#findings, archives);
    for (const share of shares) this.#exports.push(this.#describe(share, folder));
    // Leftovers are explained piece by piece only if something was taken. With no share at all,
    // the folder gets one refusal as a whole.
    if (shares.length > 0) this.#refused.push(...remainders.flatMap((each) => this.#explain(each)));
    else this.#refuse(folder);
  }

  #describe({ paths, name, importers, files, otherPlaces }: Share, chosen: ExportNode): SortedExport {
    const kinds = importers.map(({ id }) => id);
    // Whoever exports records or chats means just these. What documents are to be is a matter of taste.
    const isOpen = importers.every((importer) => isOfDocuments(importer) || isOfAnyFiles(importer));
    const others = isOpen ? this.#priceDocuments(files, !chosen.isArchive) : [];
    // An export's own kinds leave nothing out, and they take precedence over a price for the same
    // kind among the others.
    const own = kinds.map((kind) => ({ kind, leftOutCount: 0 }));
    return {
      paths,
      name,
      kinds,
      possibleKinds: [...own, ...others.filter(({ kind }) => !kinds.includes(kind))],
      isGuess: false,
      ...(!chosen.isPart && { fileCount: files.length }),
      ...(otherPlaces && { broughtByOthers: placesWithin(chosen, otherPlaces) }),
    };
  }

  #sortFile(file: ExportNode): void {
    const { likely, possible, isGuess } = recogniseKinds(file, this.#importers, this.#findings);
    if (likely.length === 0) {
      this.#refuse(file);
      return;
    }
    const { name, path } = file;
    const kinds = likely.map(({ id }) => id);
    const possibleKinds = possible.map(({ id }) => ({ kind: id, leftOutCount: 0 }));
    const single = { paths: [path], name, kinds, possibleKinds, isGuess, fileCount: 1 };
    // One likely kind that takes just a single file is enough to keep this file an import of its
    // own.
    if (!likely.every((each) => each.supportsMultipleFiles)) {
      this.#exports.push(single);
      return;
    }
    // The key is the joined ids of the likely kinds, so files go together only if their kinds
    // agree, order included.
    const others = this.#filesByKind.get(kinds.join());
    const paths = [...(others?.paths ?? []), path];
    // The earlier entry is spread over the new one, so the name, the possible kinds and the guess
    // of the first file stay. Files a and b of the same kinds give the paths [a, b], the name of a
    // and a count of 2.
    this.#filesByKind.set(kinds.join(), { ...single, ...others, paths, fileCount: paths.length });
  }

  #refuse(node: ExportNode): void {
    // A folder is always a known refusal, so only single files can end up waiting for
    // #joinRefused.
    if (isKnownRefusal(node, this.#findings)) this.#refused.push(this.#describeRefusal(node));
    else this.#unreadable.push(node);
  }

  #describeRefusal(node: ExportNode): RefusedFiles {
    return { name: node.name, ...explainRefusal(node, this.#findings), fileCount: listFiles(node).length };
  }

  /** Somebody may have dropped thousands of photos. */
  #joinRefused(): readonly RefusedFiles[] {
    // The groups are keyed by the refusal object itself: files come together only where refuseFile
    // gives the same object for them, not merely an equal one.
    const byRefusal = Map.groupBy(this.#unreadable, ({ name }) => refuseFile(name));
    const joined = [...byRefusal].flatMap(([refusal, files]) => {
      if (files.length <= MOST_NAMED) return files.map((file) => this.#describeRefusal(file));
      // The refusal for a missing folder is worded anew with the names and endings of the group;
      // others serve as they are.
      const told = refusal === NEEDS_FOLDER ? explainMany(files) : refusal;
      return [{ name: nameFiles(files), ...told, fileCount: files.length }];
    });
    return [...this.#refused, ...joined];
  }

  /** With its place, so that an import from there can tell it as well. */
  #explain(remainder: Remainder): readonly RefusedFiles[] {
    return this.#explainRemainder(remainder).map((each) => ({ ...each, place: remainder.of.path }));
  }

  #explainRemainder({ of, files, refusal }: Remainder): readonly RefusedFiles[] {
    // A refusal that came with the remainder speaks for all of its files at once.
    if (refusal) return [{ name: of.name, ...refusal, fileCount: files.length }];
    // The pass for true comes first and the one for false second, which gives exactly the two
    // lists that the cast promises.
    const [known, others] = [true, false].map((isKnown) =>
      files.filter((file) => isKnownRefusal(file, this.#findings, of.isArchive) === isKnown),
    ) as [ExportNode[], ExportNode[]];
    const told = known.map((file) => this.#describeRefusal(file));
    if (others.length === 0) return told;
    const why = of.isArchive ? explainUnpacked(of.name, others) : explainUnshown(of, others);
    return [...told, { name: of.name, ...why, fileCount: others.length }];
  }

  /** How many files each kind would leave out, if somebody chose it for everything. */
  #priceKinds(
    chosen: readonly ExportNode[],
    exports: readonly SortedExport[],
    archives: OpenedArchives = new Map(),
  ): readonly PossibleKind[] {
    // What is shared out of a part carries no file count, so there would be nothing to reckon
    // with.
    if (chosen.some(({ isPart }) => isPart)) return [];
    const files = chosen.flatMap(listFiles);
    const [only, ...others] = chosen;
    // Kinds that take any files are priced only if the choice is one plain folder.
    const isFolder = only !== undefined && others.length === 0 && only.isDirectory && !only.isArchive;
    const ofDocuments = this.#priceDocuments(files, isFolder);
    const kinds = new Set(exports.flatMap((each) => each.kinds));
    // Kinds that are already priced as documents are skipped, so that none is listed twice.
    const ofExports = [...kinds]
      .filter((kind) => ofDocuments.every((each) => each.kind !== kind))
      .map((kind) => {
        const own = exports.filter((each) => each.kinds.includes(kind));
        const takenCount = sum(own.map(({ fileCount = 0 }) => fileCount));
        // An archive is one of the files until something of it is taken.
        const opened = [...archives.values()].filter((archive) => own.some((each) => liesIn(each, archive)));
        // A closed archive counted as 1, so opening one with 10 files adds 9. If 3 files were
        // chosen, that archive among them, the count is 3 + 9 = 12, and exports that took 8 leave
        // out 4.
        const count = files.length + sum(opened.map((archive) => listFiles(archive).length - 1));
        return { kind, leftOutCount: Math.max(0, count - takenCount) };
      });
    return [...ofDocuments, ...ofExports];
  }

  /**
   * An importer that would take none of the files is not offered. One that takes 7 of 10 gets a
   * leftOutCount of 3.
   */
  #priceDocuments(files: readonly ExportNode[], isFolder: boolean): readonly PossibleKind[] {
    return this.#importers
      .filter((importer) => isOfDocuments(importer) || (isFolder && isOfAnyFiles(importer)))
      .map((importer) => ({ importer, taken: takeOwnFiles(files, importer, this.#findings) }))
      .filter(({ taken }) => taken.length > 0)
      .map(({ importer, taken }) => ({ kind: importer.id, leftOutCount: files.length - taken.length }));
  }
}

const sum = (counts: readonly number[]): number => counts.reduce((all, count) => all + count, 0);

/**
 * The separator matters: without it, an archive at /a/b would also claim /a/bc.
 */
const liesIn = ({ paths }: SortedExport, { path }: ExportNode): boolean =>
  paths.some((each) => each === path || each.startsWith(`${path}${sep}`));

const explainMany = (files: readonly ExportNode[]): Refusal =>
  advise(`${nameFiles(files)}${nameEndings(files)} come in only with their folder.`, "Drop the folder.");

/** For what lies among notes. */
function explainUnshown({ path }: ExportNode, files: readonly ExportNode[]): Refusal {
  // The number is written the English way whatever the system's language, so 1200 becomes "1,200
  // files stay".
  const [stay, them] =
    files.length === 1 ? ["1 file stays", "it"] : [`${files.length.toLocaleString("en")} files stay`, "them"];
  return {
    reason: `${stay} out${nameEndings(files)}, since no note shows ${them}.`,
    nextStep: { type: "take-kind", kind: FILESYSTEM.id, paths: [path] },
  };
}

/** From the chosen folder down, with "/" between the names. */
const placesWithin = ({ path: folder }: ExportNode, places: readonly string[]): readonly string[] =>
  places.map((place) => relative(folder, place).replaceAll(sep, "/")).toSorted();

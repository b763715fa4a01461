import type { PluginWarning } from "../../framework/plugin-context.ts";
import { mimeTypeOfExtension } from "../../shared/known-file-types.ts";
import { listNames } from "../../shared/list-names.ts";
import type { DocumentContent } from "./inline-documents.ts";
import { COUNTER_OF_EXCLUSION, COUNTER_OF_KIND } from "./pre-scan/pre-scan.ts";
import type { ExcludeReason } from "./walk/evaluate-exclude.ts";
import type { WalkWarning } from "./walk/walk.ts";
import type { WalkedEntry } from "./walk/walked-entry.ts";

const WITHOUT_WORDS = /^(?:image|video|audio|font)\/|^application\/octet-stream$/;
/** What cameras write beside the usual types. */
const OF_CAMERAS = new Set(
  "cr2 cr3 crw nef nrw arw sr2 srf srw raw raf orf rw2 rwl pef x3f 3fr xmp aae thm lrv mts m2ts 3g2 vob mod".split(
    " ",
  ),
);
const MOST_NAMED = 5;

/** What an import has met in its folder, and what it has left out. */
export class FilesystemStats {
  readonly #firstNames: string[] = [];
  #nameOnlyCount = 0;
  readonly counts = {
    fileCount: 0,
    folderCount: 0,
    symlinkCount: 0,
    unreadableCount: 0,
    packageBundleCount: 0,
    totalSizeBytes: 0,
    /** All that say something in words, whether or not these could be read. */
    textFileCount: 0,
    excludedHidden: 0,
    excludedNoise: 0,
    excludedBlacklisted: 0,
    excludedUserRule: 0,
  };

  tick({ kind, stat }: WalkedEntry): void {
    const counter = COUNTER_OF_KIND[kind];
    if (!counter) throw new Error(`tickStats: unknown WalkedKind: ${kind}`);
    this.counts[counter] += 1;
    if (stat.isPackageBundle) this.counts.packageBundleCount += 1;
    if (kind === "file") this.counts.totalSizeBytes += stat.size ?? 0;
  }

  /** For a document. */
  tickText({ hasText, isUnread }: DocumentContent): void {
    if (hasText || isUnread) this.counts.textFileCount += 1;
  }

  /** For a file of a kind that nothing here reads. Nobody expects words of pictures, films, sounds and programs. */
  tickNameOnly({ stat, extension, relativePath }: WalkedEntry): void {
    const kind = extension?.toLowerCase() ?? "";
    const isWithoutWords = OF_CAMERAS.has(kind) || WITHOUT_WORDS.test(mimeTypeOfExtension(kind) ?? "");
    if (stat.size === 0 || isWithoutWords) return;
    this.counts.textFileCount += 1;
    this.#nameOnlyCount += 1;
    if (this.#firstNames.length < MOST_NAMED) this.#firstNames.push(relativePath);
  }

  /** Tells of how many files searches know only the names. */
  describeNamesOnly(): PluginWarning | undefined {
    const names = this.#nameOnlyCount;
    if (names === 0) return undefined;
    const [files, are] =
      names === 1
        ? ["1 file, only the name is", "It is"]
        : [`${names} files, only the names are`, "They are"];
    const listed = `${names > MOST_NAMED ? "The first are" : are} ${listNames(this.#firstNames)}.`;
    return { code: "NAMES_ONLY", message: `Of ${files} searched. ${listed}`, leftOut: { names } };
  }

  /** Whether the entry was left out on purpose. */
  tickExclusion({ reason }: WalkWarning): boolean {
    if (!(reason in COUNTER_OF_EXCLUSION)) return false;
    this.counts[COUNTER_OF_EXCLUSION[reason as ExcludeReason]] += 1;
    return true;
  }
}

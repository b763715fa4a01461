import {
  type Dirent,
  lstatSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  type Stats,
  statSync,
} from "node:fs";
import { sep } from "node:path";
import { setImmediate as afterEvents } from "node:timers/promises";
import { hasErrorCode } from "../../../../../libs/has-error-code.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { CancellationToken } from "../../../framework/cancellation-token.ts";
import { RECORD_SET_CANDIDATE_EXTENSIONS } from "../classification/sniff-record-set.ts";
import { detectCloudSyncProvider } from "../pre-scan/detect-cloud-sync-provider.ts";
import { type ExcludeReason, evaluateExclude } from "./evaluate-exclude.ts";
import { findApplicationEntries, isBlacklisted } from "./is-blacklisted.ts";
import { isPackageBundleName } from "./is-package-bundle.ts";
import { isVolumeMounted } from "./is-volume-mounted.ts";
import { extensionOf, nameOf } from "./name-of.ts";
import { hashFile, READ_AT_ONCE_BYTES, readHead } from "./read-content.ts";
import { VolumeLostError } from "./volume-lost-error.ts";
import type { WalkedEntry, WalkedKind, WalkedStat } from "./walked-entry.ts";

/** The system's code for a failure in lower case, such as "eacces". */
type FailureReason = `e${string}`;

export interface WalkWarning {
  readonly reason: ExcludeReason | "max-depth-exceeded" | FailureReason;
  readonly absolutePath: string;
  /** Empty when the warning is about examining or reading this one entry. */
  readonly relativePath: string;
  readonly error?: string;
  readonly pattern?: string;
  /** The relative path of a file that lies in iCloud only, if the entry stands for one. */
  readonly standsFor?: string;
}

export interface KnownContent {
  /** Null for large files, which have none. */
  readonly hash: string | null;
}

export interface WalkOptions {
  readonly includeHidden?: boolean | undefined;
  /** Leaves out only what systems put into folders, and what no import ever reads. */
  readonly isComplete?: boolean | undefined;
  readonly userExcludes?: readonly string[] | undefined;
  /** Leaves out what the rules of the user mean without naming it. */
  readonly isLeftOut?: ((absolutePath: string, name: string) => boolean) | undefined;
  readonly treatPackageBundlesAsFolders?: boolean | undefined;
  readonly maxDepth?: number | undefined;
  /** Larger files are not hashed; with null none is. */
  readonly hashSizeThresholdBytes?: number | null | undefined;
  /** What is known of the content of a file that has kept its size and age. */
  readonly recallContent?: ((absolutePath: string, stat: WalkedStat) => KnownContent | undefined) | undefined;
  readonly skipHeadBytes?: boolean | undefined;
  /** Passes over all other files, which spares a look at each. In lower case, without the dot. */
  readonly onlyExtensions?: ReadonlySet<string> | undefined;
  /** Walks the folder to which a link leads when that is the root itself. */
  readonly followRootLink?: boolean | undefined;
  readonly onWarning?: ((warning: WalkWarning) => void) | undefined;
  readonly cancellationToken?: Pick<CancellationToken, "throwIfCancelled"> | undefined;
}

/** Photos and documents have one, most films don't. */
export const DEFAULT_HASH_SIZE_THRESHOLD_BYTES = 64 * 1024 * 1024;
/** Holds the beginning of whatever a record set is known by. */
export const HEAD_BYTES_LIMIT = 512;
/** So long may nobody else in the thread be heard, such as who cancels the import. */
const BREATH_MS = 50;

const UNKNOWN_STAT: WalkedStat = { size: null, mtime: null, ctime: null };

type Place = Pick<WalkedEntry, "absolutePath" | "relativePath" | "depth">;

interface OpenFolder extends Place {
  readonly names: Iterator<string>;
  /** Those that no import reads, whatever they are called. */
  readonly closedEntries: ReadonlySet<string>;
  /** Whether its files may only be there once something reads them. */
  readonly isOnDemand: boolean;
}

/**
 * Everything in a folder, each folder before what is in it. Follows no link and changes nothing. What can't be read costs
 * only itself, but when the whole drive is gone, the walk fails with a `VolumeLostError`.
 */
export function walk(rootPath: string, options: WalkOptions = {}): AsyncGenerator<WalkedEntry, void, void> {
  return new Walk(rootPath, options).run();
}

/**
 * Asks the system synchronously, which takes a tenth of the time for many small files: it belongs into a thread of its
 * own.
 */
class Walk {
  readonly #rootPath: string;
  readonly #options: WalkOptions;
  readonly #hashLimitBytes: number | null;
  readonly #openFolders: OpenFolder[] = [];
  #rootDevice: number | undefined;
  #breathedAt = performance.now();

  constructor(rootPath: string, options: WalkOptions) {
    const { hashSizeThresholdBytes = DEFAULT_HASH_SIZE_THRESHOLD_BYTES } = options;
    this.#rootPath = rootPath;
    this.#options = options;
    this.#hashLimitBytes = hashSizeThresholdBytes;
  }

  async *run(): AsyncGenerator<WalkedEntry, void, void> {
    const { maxDepth = Number.POSITIVE_INFINITY } = this.#options;
    let place: Place | undefined = { absolutePath: this.#rootPath, relativePath: "", depth: 0 };
    for (; place; place = this.#findNext()) {
      await this.#breathe();
      if (place.depth > maxDepth) {
        this.#warn("max-depth-exceeded", place);
        continue;
      }
      const entry = await this.#classify(place);
      if (!entry) continue;
      yield entry;
      if (entry.kind === "folder") this.#open(place);
    }
  }

  async #breathe(): Promise<void> {
    if (performance.now() - this.#breathedAt > BREATH_MS) {
      await afterEvents();
      this.#breathedAt = performance.now();
    }
    this.#options.cancellationToken?.throwIfCancelled();
  }

  #open(place: Place): void {
    try {
      const { names, wanted } = this.#list(place.absolutePath);
      const closedEntries = this.#leadsToClosedFolder(place) ? new Set(names) : findApplicationEntries(names);
      // Names that are no valid text may read alike.
      const entries = { names: new Set(wanted).values(), closedEntries };
      this.#openFolders.push({ ...place, ...entries, isOnDemand: this.#isOnDemand(place) });
    } catch (error) {
      this.#noteFailure(error, place, place.relativePath);
    }
  }

  /** Only matters where something is known of the files. */
  #isOnDemand({ absolutePath, depth }: Place): boolean {
    if (!this.#options.recallContent) return false;
    if (this.#openFolders.at(-1)?.isOnDemand || detectCloudSyncProvider(absolutePath).detected) return true;
    // Some services put a link to their folder where people look for it.
    return depth === 0 && detectCloudSyncProvider(realpathSync(absolutePath)).detected;
  }

  #list(folder: string): { readonly names: readonly string[]; readonly wanted: readonly string[] } {
    const { onlyExtensions } = this.#options;
    if (!onlyExtensions) {
      const names = readdirSync(folder);
      return { names, wanted: names };
    }
    const entries = readdirSync(folder, { withFileTypes: true });
    const isWanted = (entry: Dirent) => !entry.isFile() || onlyExtensions.has(extensionOf(entry.name));
    return { names: entries.map(nameOfEntry), wanted: entries.filter(isWanted).map(nameOfEntry) };
  }

  /** Behind a link, the paths of the entries don't tell where they lie. */
  #leadsToClosedFolder({ absolutePath, depth }: Place): boolean {
    if (depth > 0 || !lstatSync(absolutePath).isSymbolicLink()) return false;
    return isBlacklisted(withSlashes(realpathSync(absolutePath)));
  }

  #findNext(): Place | undefined {
    for (let folder = this.#openFolders.at(-1); folder; folder = this.#openFolders.at(-1)) {
      const { value: name, done } = folder.names.next();
      if (done) {
        this.#openFolders.pop();
        continue;
      }
      const { absolutePath, relativePath, depth } = folder;
      const place = {
        absolutePath: absolutePath.endsWith(sep) ? absolutePath + name : absolutePath + sep + name,
        relativePath: relativePath === "" ? name : `${relativePath}/${name}`,
        depth: depth + 1,
      };
      if (this.#isWanted(place, name, folder)) return place;
    }
    return undefined;
  }

  #isWanted(place: Place, name: string, { closedEntries }: OpenFolder): boolean {
    if (closedEntries.has(name)) {
      this.#warn("mandatory-blacklist", place);
      return false;
    }
    const { includeHidden = false, isComplete, userExcludes = [] } = this.#options;
    const decision = evaluateExclude({
      relativePath: place.relativePath,
      absolutePath: withSlashes(place.absolutePath),
      basename: name,
      includeHidden,
      isComplete,
      userPatterns: userExcludes,
    });
    if (!decision.excluded) {
      if (!this.#options.isLeftOut?.(place.absolutePath, name)) return true;
      this.#warn("user-rule", place);
      return false;
    }
    const { excluded: _, reason, ...more } = decision;
    this.#warn(reason, place, more);
    return false;
  }

  async #classify(place: Place): Promise<WalkedEntry | undefined> {
    let stats: Stats;
    try {
      const isFollowed = place.depth === 0 && this.#options.followRootLink;
      stats = (isFollowed ? statSync : lstatSync)(place.absolutePath);
    } catch (error) {
      this.#noteFailure(error, place);
      return isDenied(error) || isMisread(place)
        ? { ...place, kind: "unreadable", stat: UNKNOWN_STAT }
        : undefined;
    }
    this.#rootDevice ??= stats.dev;
    const stat = describe(stats);
    const as = (kind: WalkedKind, more: Partial<WalkedEntry> = {}) => ({ ...place, kind, stat, ...more });
    // A junction of Windows is one too.
    if (stats.isSymbolicLink()) return as("symlink", this.#readTarget(place));
    if (stats.isDirectory()) {
      const isBundle = !this.#options.treatPackageBundlesAsFolders && isPackageBundleName(nameOf(place));
      return isBundle ? as("file", { stat: { ...stat, isPackageBundle: true } }) : as("folder");
    }
    return stats.isFile() ? this.#readFile(place, stat, stats.size) : as("unreadable");
  }

  #readTarget(place: Place): Pick<WalkedEntry, "targetPath"> {
    try {
      return { targetPath: readlinkSync(place.absolutePath) };
    } catch (error) {
      this.#noteFailure(error, place);
      return {};
    }
  }

  async #readFile(place: Place, stat: WalkedStat, sizeBytes: number): Promise<WalkedEntry> {
    const extension = extensionOf(nameOf(place));
    const isOnDemand = this.#openFolders.at(-1)?.isOnDemand ?? false;
    const isReadingCostly = isOnDemand || sizeBytes > READ_AT_ONCE_BYTES;
    const known = isReadingCostly ? this.#options.recallContent?.(place.absolutePath, stat) : undefined;
    if (known && isOnDemand) {
      const { hash } = known;
      return {
        ...place,
        kind: "file",
        stat: { ...stat, ...(hash && { hash }) },
        extension,
        onDemand: "spared",
      };
    }
    let hashed = stat;
    if (this.#hashLimitBytes !== null && sizeBytes <= this.#hashLimitBytes) {
      const throwIfCancelled = () => this.#options.cancellationToken?.throwIfCancelled();
      try {
        const hash = known?.hash || (await hashFile(place.absolutePath, sizeBytes, throwIfCancelled));
        hashed = { ...stat, hash };
      } catch (error) {
        throwIfCancelled();
        this.#noteFailure(error, place);
        return { ...place, kind: "unreadable", stat };
      }
    }
    const entry = { ...place, stat: hashed, extension, ...this.#readHead(place, extension) };
    return { ...entry, kind: "file", ...(isOnDemand && { onDemand: "read" }) };
  }

  #readHead(place: Place, extension: string): Pick<WalkedEntry, "headBytes"> {
    if (this.#options.skipHeadBytes || !RECORD_SET_CANDIDATE_EXTENSIONS.has(extension)) return {};
    try {
      return { headBytes: readHead(place.absolutePath, HEAD_BYTES_LIMIT) };
    } catch (error) {
      this.#noteFailure(error, place);
      return {};
    }
  }

  /** Throws when it isn't about this entry, but about the drive. */
  #noteFailure(error: unknown, { absolutePath }: Place, relativePath = ""): void {
    if (!isDenied(error) && this.#isVolumeLost()) throw new VolumeLostError(this.#rootPath, { cause: error });
    this.#warn(reasonOf(error), { absolutePath, relativePath }, { error: messageOf(error) });
  }

  /** The folder on which a drive was mounted may stay behind, empty. */
  #isVolumeLost(): boolean {
    if (!isVolumeMounted(this.#rootPath)) return true;
    if (this.#rootDevice === undefined) return false;
    try {
      const look = this.#options.followRootLink ? statSync : lstatSync;
      return look(this.#rootPath).dev !== this.#rootDevice;
    } catch {
      return true;
    }
  }

  #warn(
    reason: WalkWarning["reason"],
    { absolutePath, relativePath }: Pick<Place, "absolutePath" | "relativePath">,
    more: Pick<WalkWarning, "error" | "pattern" | "standsFor"> = {},
  ): void {
    this.#options.onWarning?.({ reason, absolutePath, relativePath, ...more });
  }
}

const nameOfEntry = ({ name }: Dirent) => name;

const withSlashes = (path: string) => (sep === "/" ? path : path.replaceAll(sep, "/"));

const isDenied = (error: unknown) => hasErrorCode(error, "EACCES", "EPERM");

/** Some old drives and archives have names that are no valid text: nothing can be found under them. */
const isMisread = (place: Place) => nameOf(place).includes("\uFFFD");

function reasonOf(error: unknown): FailureReason {
  const code = error instanceof Error && "code" in error ? String(error.code) : "ERROR";
  return code.toLowerCase() as FailureReason;
}

function describe({ size, mtimeMs, birthtimeMs }: Stats): WalkedStat {
  // A copy is younger than its content, and some drives know no time of birth.
  const createdMs = birthtimeMs > 0 ? Math.min(birthtimeMs, mtimeMs) : mtimeMs;
  return { size, mtime: toIsoText(mtimeMs), ctime: toIsoText(createdMs) };
}

/** Null for times that no calendar has, as damaged drives tell them. */
function toIsoText(timeMs: number): string | null {
  const date = new Date(timeMs);
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}

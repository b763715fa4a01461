import { mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { tellRefusal } from "../../../../../shared/imports/refusal.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { ActiveImport } from "../orchestration/active-import.ts";
import { sourceFilesOf, validateFileSizes } from "../orchestration/import-source.ts";
import { deriveDatastoreSourceUri } from "../shared/derive-datastore-source-uri.ts";
import { isLimitless, refuseForSize } from "../shared/size-limit.ts";
import { UnusableExportError } from "../shared/unusable-export-error.ts";
import { getExportFileThreads } from "./export-file-threads.ts";
import { type ArchivePlace, findArchive } from "./find-archive.ts";
import { toImportSource, UNPACKED_FOLDER } from "./unpacked-source.ts";

const PROGRESS_INTERVAL_MS = 500;
const HARMFUL = "as archives do that mean harm.";

const REFUSALS: readonly (readonly [refusal: RegExp, words: string])[] = [
  [/unsafe entry path/, `would write files elsewhere on this computer, ${HARMFUL}`],
  [/beyond all measure/, `would take up far more room than an export does, ${HARMFUL}`],
  [/encrypted or corrupt|Cannot open archive/, "is damaged, or protected by a password."],
];

interface PackedSource extends ArchivePlace {
  /** Everything in which one export came: archives, folders and files. */
  readonly parts?: readonly string[];
}

/** The archive that an import is to read, if it is one. */
export function findPackedSource({
  source,
  datasourceName,
}: Pick<ActiveImport["input"], "source" | "datasourceName">): PackedSource | undefined {
  if (source.type === "file") return findArchive(source.path);
  if (source.type !== "files" || !readsWholeFolders(datasourceName)) return undefined;
  const parts = source.files.map(({ path }) => path);
  return { zipPath: parts[0]!, member: "", parts };
}

/** Their exports are a folder, of which somebody may have chosen the single pieces. */
function readsWholeFolders(datasourceName: string): boolean {
  const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === datasourceName)?.importer;
  const { mainFile } = importer?.guide ?? {};
  return mainFile !== undefined && !mainFile.isWhole && importer?.supportsDirectory !== false;
}

/** Gives the request with what its archive holds, unpacked below the folder, in place of the archive. */
export async function unpackSource(
  { cancellationToken }: Pick<ActiveImport, "cancellationToken">,
  input: ActiveImport["input"],
  {
    zipPath,
    member,
    parts,
    parent,
    logger,
    tellProgress,
  }: PackedSource & {
    readonly parent: string;
    readonly logger: NamedLogger;
    readonly tellProgress: (done: number, total: number) => void;
  },
): Promise<ActiveImport["input"]> {
  const folder = join(parent, UNPACKED_FOLDER);
  await mkdir(folder, { recursive: true });
  const cancellation = new AbortController();
  const unlink = cancellationToken.onCancel(() => cancellation.abort());
  const progress = new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT);
  const telling = setInterval(() => {
    const [done = 0, total = 0] = new Int32Array(progress);
    if (total > 0) tellProgress(done, total);
  }, PROGRESS_INTERVAL_MS);
  try {
    const threads = getExportFileThreads();
    const task = { zipPath, member, folder, progress, plugin: input.datasourceName };
    const unpacked = parts
      ? await threads.run("unpackParts", { ...task, paths: parts }, cancellation.signal)
      : await threads.run("unpackArchive", task, cancellation.signal);
    if (!("source" in unpacked)) {
      throw "refusal" in unpacked
        ? explainRefusal(basename(zipPath), unpacked.refusal)
        : new UnusableExportError(`${unpacked.obstacle}.`);
    }
    const source = toImportSource(unpacked.source);
    const measured = isLimitless(input.datasourceName) ? [] : sourceFilesOf(source);
    const [tooLarge] = await validateFileSizes(measured, logger);
    if (tooLarge) {
      const refusal = refuseForSize(`"${tooLarge}" in the archive`, input.datasourceName);
      throw new UnusableExportError(tellRefusal(refusal));
    }
    // The datastore goes by the archive: nothing of what is unpacked outlives the import.
    const originalSourceUri = deriveDatastoreSourceUri(input.source);
    return { ...input, source, metadata: { originalSourceUri, ...input.metadata } };
  } finally {
    clearInterval(telling);
    unlink();
  }
}

function explainRefusal(name: string, refusal: string): Error {
  const words = REFUSALS.find(([pattern]) => pattern.test(refusal))?.[1];
  return new UnusableExportError(words ? `"${name}" ${words}` : `"${name}" can't be imported. ${refusal}`);
}

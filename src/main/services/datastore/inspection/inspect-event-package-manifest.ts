import type { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { SourceManifestContentSchema } from "../../../features/import-v2/packages/source-manifest.ts";
import { SOURCE_MANIFEST_FILENAME } from "../../../features/import-v2/shared/source-archive-files.ts";
import { buildEventPath } from "../../../filesystem/paths/event-package-paths.ts";
import { buildVaultUri } from "../../../filesystem/paths/path-parser.ts";
import type { WorkerFiles } from "../../../filesystem/worker/worker-files.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { EventMetadataContentSchema, type EventPackageManifest } from "./event-package-records.ts";

const ENTRIES_AT_ONCE = 32;
const MOST_PREVIEWED = 50;

const ABSENT_FILE = { exists: false, size: 0 };
const ABSENT_FOLDER = { exists: false, fileCount: 0, totalSize: 0 };

type Files = Pick<WorkerFiles, "exists" | "stat" | "readFile" | "readdir">;
type Child = NonNullable<EventPackageManifest["data"]["children"]>[number];

const log = OTelLoggerFactory.getLogger("kestrune.services.datastore");

/** What the folder of an event holds. What is missing or can't be read is told as absent, whatever else there is. */
export async function inspectEventPackageManifest(
  fsApi: Files,
  vaultId: string,
  datastoreGuid: string,
  eventSequence: number,
): Promise<EventPackageManifest> {
  const basePath = buildEventPath(datastoreGuid, eventSequence);
  const locate = (name: string) => buildVaultUri(vaultId, `${basePath}/${name}`);
  const [metadata, blocksCsv, diffCsv, resources, data] = await Promise.all([
    inspectMetadata(fsApi, locate("metadata.json")),
    inspectFile(fsApi, locate("blocks.csv"), "Failed to inspect CSV file"),
    inspectFile(fsApi, locate("blocks_diff.csv"), "Failed to inspect CSV file"),
    inspectResources(fsApi, locate("resources")),
    inspectData(fsApi, locate("data")),
  ]);
  return {
    basePath,
    metadata,
    blocksCsv: { ...blocksCsv, name: "blocks.csv" },
    diffCsv: { ...diffCsv, name: "blocks_diff.csv" },
    resources,
    data,
  };
}

async function inspectMetadata(fsApi: Files, path: string): Promise<EventPackageManifest["metadata"]> {
  const file = await inspectFile(fsApi, path, "Failed to inspect metadata.json");
  const content = file.exists
    ? await readRecord(fsApi, path, EventMetadataContentSchema, {
        unparsed: "Failed to parse metadata.json",
        invalid: "Metadata content failed schema validation",
      })
    : null;
  return { ...file, content };
}

async function inspectFile(fsApi: Files, path: string, failure: string) {
  try {
    return (await fsApi.exists(path)) ? { exists: true, size: (await fsApi.stat(path)).size } : ABSENT_FILE;
  } catch (error) {
    warn(failure, path, error);
    return ABSENT_FILE;
  }
}

async function inspectResources(fsApi: Files, path: string): Promise<EventPackageManifest["resources"]> {
  const failures = { listing: "Failed to inspect directory", entry: "Failed to stat directory entry" };
  const folder = await inspectFolder(fsApi, path, failures);
  if (!folder) return ABSENT_FOLDER;
  const { children, ...totals } = folder;
  return { ...totals, ...(children.length > 0 && { preview: children.slice(0, MOST_PREVIEWED) }) };
}

async function inspectData(fsApi: Files, path: string): Promise<EventPackageManifest["data"]> {
  const failures = { listing: "Failed to inspect data/ directory", entry: "Failed to stat data/ entry" };
  const folder = await inspectFolder(fsApi, path, failures);
  if (!folder) return ABSENT_FOLDER;
  const manifestPath = `${path}/${SOURCE_MANIFEST_FILENAME}`;
  const hasManifest = folder.children.some(({ name }) => name === SOURCE_MANIFEST_FILENAME);
  return {
    ...folder,
    children: folder.children.toSorted(
      (one, other) =>
        Number(other.isDirectory) - Number(one.isDirectory) || one.name.localeCompare(other.name),
    ),
    sourceManifest: hasManifest
      ? await readRecord(fsApi, manifestPath, SourceManifestContentSchema, {
          unparsed: "Failed to parse source-manifest.json",
          invalid: "Source manifest failed schema validation",
        })
      : null,
  };
}

/** Nothing for a folder that isn't there. Entries that can't be looked at count, but aren't described. */
async function inspectFolder(fsApi: Files, path: string, failures: { listing: string; entry: string }) {
  try {
    if (!(await fsApi.exists(path))) return undefined;
    const names = await fsApi.readdir(path);
    const described = await mapConcurrently(names, ENTRIES_AT_ONCE, async (name) => {
      try {
        return await describeEntry(fsApi, `${path}/${name}`, name);
      } catch (error) {
        warn(failures.entry, `${path}/${name}`, error);
        return undefined;
      }
    });
    const children = described.filter((child) => child !== undefined);
    return { exists: true, fileCount: names.length, totalSize: totalSizeOf(children), children };
  } catch (error) {
    warn(failures.listing, path, error);
    return undefined;
  }
}

async function describeEntry(fsApi: Files, path: string, name: string): Promise<Child> {
  const stats = await fsApi.stat(path);
  if (!stats.isDirectory()) return { name, isDirectory: false, size: stats.size };
  const children = await mapConcurrently(await fsApi.readdir(path), ENTRIES_AT_ONCE, (child) =>
    describeEntry(fsApi, `${path}/${child}`, child),
  );
  return { name, isDirectory: true, size: totalSizeOf(children) };
}

const totalSizeOf = (children: readonly Child[]): number =>
  children.reduce((total, { size }) => total + size, 0);

async function readRecord<Schema extends z.ZodType>(
  fsApi: Files,
  path: string,
  schema: Schema,
  failures: { unparsed: string; invalid: string },
): Promise<z.infer<Schema> | null> {
  let content: unknown;
  try {
    content = JSON.parse(await fsApi.readFile(path));
  } catch (error) {
    warn(failures.unparsed, path, error);
    return null;
  }
  const { success, data, error } = schema.safeParse(content);
  if (success) return data;
  log.warn(`[event-package-manifest] ${failures.invalid}`, { path, issues: error.issues.length });
  return null;
}

function warn(failure: string, path: string, error: unknown): void {
  log.warn(`[event-package-manifest] ${failure}`, { path, error: messageOf(error) });
}

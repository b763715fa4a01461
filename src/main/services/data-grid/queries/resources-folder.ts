import { readdirSync, readFileSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import type { UiResource } from "../../../../../shared/data-grid/ui-resource.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import { findNameAmong } from "../../../features/import-v2/packages/resource-file-name.ts";
import { getExtension, getMimeType } from "../../../filesystem/paths/mime-types.ts";
import { passesFilter, sortResources } from "./resources-filters.ts";

const MANIFEST_NAME = "manifest.json";
/** Tells which event has the bytes of a file. */
const INDEX_NAME = "resource-index.json";
const DEFAULT_LIMIT = 100;

export interface ResourceFolder {
  /** Where the folder lies on the disk. Whoever asks has checked that it may be read. */
  readonly path: string;
  readonly vaultId: string;
  readonly datastoreGuid: string;
  readonly eventSequence: number;
}

export interface ResourceFolderRequest {
  readonly folder: ResourceFolder;
  readonly filters: readonly UiFilter[];
  readonly sorts: readonly UiSort[];
  readonly pagination: UiPagination;
}

/** One page of the files that a datastore had after an event. */
export function listResourceFolder(request: ResourceFolderRequest): UiQueryResult<UiResource> {
  const { folder, filters, sorts, pagination } = request;
  const matching = readResources(folder).filter((row) =>
    filters.every((filter) => passesFilter(row, filter)),
  );
  const offset = pagination.offset || 0;
  const limit = pagination.limit || DEFAULT_LIMIT;
  return {
    rows: sortResources(matching, sorts).slice(offset, offset + limit),
    total: matching.length,
    hasMore: offset + limit < matching.length,
  };
}

function readResources(folder: ResourceFolder): UiResource[] {
  const names = new Set(listNames(folder.path));
  if (names.size === 0) return [];
  const manifest = readParts(join(folder.path, MANIFEST_NAME), "resources");
  names.delete(MANIFEST_NAME);
  const stored = [...names].flatMap((name) => toResource(folder, name, manifest[name]) ?? []);
  const kept = Object.entries(manifest).filter(([name, noted]) => !names.has(name) && isKeptElsewhere(noted));
  return kept.length === 0 ? stored : [...stored, ...findKept(folder, kept)];
}

/** An event that brought back an earlier state leaves the files of that state where they are. */
const isKeptElsewhere = (noted: unknown): boolean => isRecord(noted) && noted.materialization === "retained";

function findKept(folder: ResourceFolder, kept: readonly [name: string, noted: unknown][]): UiResource[] {
  const events = join(folder.path, "../..");
  const index = readParts(join(events, "..", INDEX_NAME), "entries");
  const findName = findNameAmong(Object.keys(index));
  return kept.flatMap(([formerName, noted]) => {
    const name = findName(formerName) ?? formerName;
    const entry = index[name];
    const eventSequence = isRecord(entry) ? entry.ownerEventSequence : undefined;
    if (typeof eventSequence !== "number" || basename(name) !== name) return [];
    const path = join(events, String(eventSequence), "resources");
    return toResource({ ...folder, path, eventSequence }, name, noted) ?? [];
  });
}

function toResource(folder: ResourceFolder, name: string, noted: unknown): UiResource | undefined {
  // It may have been deleted since the folder was listed.
  const stats = statSync(join(folder.path, name), { throwIfNoEntry: false });
  if (!stats) return undefined;
  const { originalName, mimeType, referencedBy } = isRecord(noted) ? noted : {};
  const extension = getExtension(name);
  return {
    _id: name,
    name,
    originalName: textOr(originalName, name),
    path: name,
    isDirectory: stats.isDirectory(),
    extension,
    size: stats.size,
    mtime: Math.round(stats.mtimeMs),
    mimeType: textOr(mimeType, getMimeType(extension) ?? ""),
    datastoreGuid: folder.datastoreGuid,
    rootPath: `events/${folder.eventSequence}/resources/`,
    vaultId: folder.vaultId,
    referencedBy: textOr(referencedBy, ""),
  };
}

/** Most events have stored no files, and no folder for them. */
function listNames(path: string): string[] {
  try {
    return readdirSync(path);
  } catch {
    return [];
  }
}

/** What was noted of the files by their names; nothing when the note is missing or damaged. */
function readParts(path: string, key: string): PlainRecord {
  try {
    const parts = parseRecord(readFileSync(path, "utf8"))?.[key];
    return isRecord(parts) ? parts : {};
  } catch {
    return {};
  }
}

function textOr(value: unknown, otherwise: string): string {
  return typeof value === "string" && value ? value : otherwise;
}

import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import type { UiResource } from "../../../../../shared/data-grid/ui-resource.ts";
import { getExtension, getMimeType } from "../../../filesystem/paths/mime-types.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../libs/parse-record.ts";
import { passesFilter, sortResources } from "./resources-filters.ts";

const MANIFEST_NAME = "manifest.json";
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

/** One page of the files that an event has stored. */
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
  const names = listNames(folder.path).filter((name) => name !== MANIFEST_NAME);
  if (names.length === 0) return [];
  const manifest = readManifest(folder.path);
  return names.flatMap((name) => toResource(folder, name, manifest[name]) ?? []);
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

/** What was noted of the files by their names; nothing when the manifest is missing or damaged. */
function readManifest(path: string): PlainRecord {
  try {
    const manifest = parseRecord(readFileSync(join(path, MANIFEST_NAME), "utf8"));
    return isRecord(manifest?.resources) ? manifest.resources : {};
  } catch {
    return {};
  }
}

function textOr(value: unknown, otherwise: string): string {
  return typeof value === "string" && value ? value : otherwise;
}

import { readFile } from "node:fs/promises";
import {
  parseResourceManifest,
  type ResourceMaterialization,
  resourceManifestPath,
} from "../../../features/import-v2/packages/resource-manifest.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import type { FileChanges } from "./review-records.ts";

const MOST_LISTED = 100;
const ARRIVED: readonly ResourceMaterialization[] = ["added", "repair", "resurrect"];

export interface FileChangesTask {
  readonly datastoreDir: string;
  readonly eventSequence: number;
}

interface ListedFile {
  readonly originalName: string;
  readonly sizeBytes: number;
}

/** Which attachments an event brought, and which its source no longer had. */
export async function readFileChanges({
  datastoreDir,
  eventSequence,
}: FileChangesTask): Promise<FileChanges> {
  const path = resourceManifestPath(datastoreDir, eventSequence);
  const text = await readFile(path, "utf8").catch((error) => {
    if (hasErrorCode(error, "ENOENT")) return undefined;
    throw error;
  });
  const manifest = text === undefined ? undefined : parseResourceManifest(text);
  // Older manifests don't tell what was new.
  if (manifest?.schemaVersion !== "kestrune.resource-manifest.v2")
    return { arrived: list([]), gone: list([]) };
  const arrived = Object.values(manifest.resources).filter(({ materialization }) =>
    ARRIVED.includes(materialization),
  );
  return { arrived: list(arrived), gone: list(manifest.changeSet.lost) };
}

function list(files: readonly ListedFile[]): FileChanges["arrived"] {
  const first = files.toSorted((a, b) => a.originalName.localeCompare(b.originalName)).slice(0, MOST_LISTED);
  return {
    count: files.length,
    files: first.map(({ originalName: name, sizeBytes }) => ({ name, sizeBytes })),
  };
}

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
  const manifest = await readManifest(datastoreDir, eventSequence);
  // Older manifests don't tell what was new.
  if (manifest?.schemaVersion !== "kestrune.resource-manifest.v2")
    return { arrived: list([]), gone: list([]) };
  const { previousEventSequence } = manifest;
  const previous =
    previousEventSequence === null ? undefined : await readManifest(datastoreDir, previousEventSequence);
  const arrived = Object.entries(manifest.resources).flatMap(([name, file]) => {
    // After a way back, the files of the present state still lie in older events.
    const wasThere = file.materialization === "resurrect" && previous?.resources[name] !== undefined;
    return ARRIVED.includes(file.materialization) && !wasThere ? [file] : [];
  });
  return { arrived: list(arrived), gone: list(manifest.changeSet.lost) };
}

async function readManifest(datastoreDir: string, eventSequence: number) {
  const path = resourceManifestPath(datastoreDir, eventSequence);
  const text = await readFile(path, "utf8").catch((error) => {
    if (hasErrorCode(error, "ENOENT")) return undefined;
    throw error;
  });
  return text === undefined ? undefined : parseResourceManifest(text);
}

function list(files: readonly ListedFile[]): FileChanges["arrived"] {
  const first = files.toSorted((a, b) => a.originalName.localeCompare(b.originalName)).slice(0, MOST_LISTED);
  return {
    count: files.length,
    files: first.map(({ originalName: name, sizeBytes }) => ({ name, sizeBytes })),
  };
}

/*
 * Writes down in a datastore's key-value metadata how it was imported.
 * `resolveReadwiseIntakeMetadata` only works out the Readwise values from the input; the two more
 * specific persist functions gather their entries and hand them to `persistDatastoreMetadata`,
 * which does the writing. Both write nothing if the input is not of their kind or tells nothing
 * worth keeping.
 */
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { isRecord } from "../../../../../shared/values.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { createRawDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";
import { READWISE_DATASETS } from "./readwise-datasets.ts";

export interface ReadwiseIntakeMetadata {
  readonly readwiseIntakeMethod: "api" | "csv";
  readonly readwiseDataset?: "highlights" | "reader";
}

export const FILESYSTEM_SCAN_OPTIONS_KEY = "filesystemScanOptions";

export function persistDatastoreMetadata(
  vault: WorkerDbClient,
  datastoreId: number,
  entries: Readonly<Record<string, string>>,
): void {
  const metadata = createRawDatastoreMetadataKv(vault.raw);
  for (const [key, value] of Object.entries(entries)) metadata.write(datastoreId, key, value);
}

/** How a Readwise datastore was filled, so that it can be updated in the same way. */
export function resolveReadwiseIntakeMetadata({
  datasourceName,
  source,
  pluginConfig,
  metadata,
}: ImportInput): ReadwiseIntakeMetadata | undefined {
  if (DATASOURCE_ALIASES.get(datasourceName) !== "readwise") return undefined;
  // A string here takes the place of `datasourceName` in both lookups in `READWISE_DATASETS`, for
  // the method and for the dataset.
  const original = metadata?.originalDatasourceName;
  const requestedName = typeof original === "string" ? original : datasourceName;
  const intakeMethod = intakeMethodOf(source, pluginConfig?.readwiseSourceType, requestedName);
  if (!intakeMethod) return undefined;
  const dataset = pluginConfig?.dataset;
  const readwiseDataset =
    dataset === "highlights" || dataset === "reader" ? dataset : READWISE_DATASETS.get(requestedName);
  // Without a dataset the key is left out altogether, because `persistReadwiseIntakeMetadata`
  // writes every entry that it finds here.
  return { readwiseIntakeMethod: intakeMethod, ...(readwiseDataset && { readwiseDataset }) };
}

export function persistReadwiseIntakeMetadata(
  vault: WorkerDbClient,
  input: ImportInput,
  datastoreId: number,
): void {
  const intake = resolveReadwiseIntakeMetadata(input);
  if (intake) persistDatastoreMetadata(vault, datastoreId, { ...intake });
}

/** Keeps what the user chose for the folder, so that it is read in the same way next time. */
export function persistFilesystemScanOptionsMetadata(
  vault: WorkerDbClient,
  { datasourceName, source, pluginConfig = {} }: ImportInput,
  datastoreId: number,
): void {
  if (datasourceName !== "filesystem" || source.type !== "directory") return;
  // A `false` is kept as well; only values that are not booleans drop out, an absent one included.
  const chosen = ["includeHidden", "treatPackageBundlesAsFolders"]
    .map((name) => [name, pluginConfig[name]] as const)
    .filter(([, value]) => typeof value === "boolean");
  if (chosen.length === 0) return;
  persistDatastoreMetadata(vault, datastoreId, {
    [FILESYSTEM_SCAN_OPTIONS_KEY]: JSON.stringify(Object.fromEntries(chosen)),
  });
}

function intakeMethodOf(
  source: ImportInput["source"],
  configured: unknown,
  requestedName: string,
): "api" | "csv" | undefined {
  // The order decides: a configured method wins, then a name in `READWISE_DATASETS` means "api",
  // even if the source is not of type "data".
  if (configured === "api" || configured === "csv") return configured;
  if (READWISE_DATASETS.has(requestedName)) return "api";
  if (source.type !== "data") return "csv";
  // Data without the mode "remote-api" gives undefined, and then nothing is stored.
  return isRecord(source.data) && source.data.mode === "remote-api" ? "api" : undefined;
}

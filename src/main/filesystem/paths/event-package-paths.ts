import { buildVaultUri } from "./path-parser.ts";

// Where the files of a datastore's event packages lie: first relative to the vault's data folder, then as
// virtual paths.

export function buildDatastorePath(guid: string): string {
  return `datastores/${guid}`;
}

export function buildEventPath(guid: string, sequence: number): string {
  return `${buildDatastorePath(guid)}/events/${sequence}`;
}

/** Every kind but "blocks" stands for the changes against the event before. */
export function buildBlocksCsvPath(guid: string, sequence: number, kind: string): string {
  return `${buildEventPath(guid, sequence)}/${kind === "blocks" ? "blocks.csv" : "blocks_diff.csv"}`;
}

export function buildEventResourcesPath(guid: string, sequence: number): string {
  return `${buildEventPath(guid, sequence)}/resources`;
}

export function buildEventResourcePath(guid: string, sequence: number, fileName: string): string {
  return `${buildEventResourcesPath(guid, sequence)}/${fileName}`;
}

export function buildEventMetadataPath(guid: string, sequence: number): string {
  return `${buildEventPath(guid, sequence)}/metadata.json`;
}

export function buildEventDataPath(guid: string, sequence: number): string {
  return `${buildEventPath(guid, sequence)}/data`;
}

export function buildEvaluationReportPath(guid: string, sequence: number): string {
  return `${buildEventPath(guid, sequence)}/evaluation-report.json`;
}

export function buildDatastoreUri(vaultId: string, guid: string): string {
  return buildVaultUri(vaultId, buildDatastorePath(guid));
}

export function buildBlocksCsvUri(vaultId: string, guid: string, sequence: number, kind: string): string {
  return buildVaultUri(vaultId, buildBlocksCsvPath(guid, sequence, kind));
}

export function buildEventResourcesUri(vaultId: string, guid: string, sequence: number): string {
  return buildVaultUri(vaultId, buildEventResourcesPath(guid, sequence));
}

/** @uncalled For a single stored file. Ours are listed with their folder. */
export function buildEventResourceUri(
  vaultId: string,
  guid: string,
  sequence: number,
  fileName: string,
): string {
  return buildVaultUri(vaultId, buildEventResourcePath(guid, sequence, fileName));
}

export function buildEventMetadataUri(vaultId: string, guid: string, sequence: number): string {
  return buildVaultUri(vaultId, buildEventMetadataPath(guid, sequence));
}

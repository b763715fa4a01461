import { z } from "zod";
import type { ImportInput, LeftOutFiles } from "../../../../../shared/imports/import-input.ts";
import type { DatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";

/** Holds what an interrupted first import is to be repeated from. The datastore's address tells only a part of it. */
const RECOVERY_SOURCE_KEY = "import.recovery.source";

const SECRET_NAME =
  /(?:api|access|private|secret)[-_]?key$|(?:token|secret|password|passphrase|credentials?|authorization|cookie)$/i;

const RecoverySourceSchema = z.object({
  source: z.custom<ImportInput["source"]>(
    (value) => typeof value === "object" && value !== null && "type" in value,
  ),
  pluginConfig: z.record(z.string(), z.unknown()).optional(),
  leftOut: z.custom<readonly LeftOutFiles[]>(Array.isArray).optional(),
});

export type RecoverySource = z.infer<typeof RecoverySourceSchema>;

export function keepRecoverySource(
  metadata: DatastoreMetadataKv,
  datastoreId: number,
  { pluginConfig, ...noted }: RecoverySource,
): void {
  const text = JSON.stringify({ ...noted, pluginConfig: withoutSecrets(pluginConfig) });
  metadata.write(datastoreId, RECOVERY_SOURCE_KEY, text);
}

/** Nothing once the first import is done. */
export function readRecoverySource(
  metadata: DatastoreMetadataKv,
  datastoreId: number,
): RecoverySource | undefined {
  const text = metadata.read(datastoreId, RECOVERY_SOURCE_KEY);
  if (text === null) return undefined;
  return RecoverySourceSchema.safeParse(JSON.parse(text)).data;
}

export function forgetRecoverySource(metadata: DatastoreMetadataKv, datastoreId: number): void {
  metadata.remove(datastoreId, RECOVERY_SOURCE_KEY);
}

function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== "object" || value === null) return value;
  const members = Object.entries(value).filter(([name]) => !SECRET_NAME.test(name));
  return Object.fromEntries(members.map(([name, member]) => [name, withoutSecrets(member)]));
}

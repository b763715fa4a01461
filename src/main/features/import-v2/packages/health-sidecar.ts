/*
 * Keeps a datastore's health as JSON in its folder. Reading yields either validated health or the
 * reason why there is none; updating reads that, lays a patch over it and writes the whole again.
 * Updates of one datastore have to run one after another, because each writes back all the fields
 * it has read.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import {
  DATASTORE_HEALTH_SCHEMA_VERSION,
  type DatastoreHealth,
  DatastoreHealthSchema,
} from "./datastore-health.ts";
import { schemaIssues } from "./schema-issues.ts";

// The sidecar tells people in what state a datastore's folder is. No work ever fails because of it.

const log = OTelLoggerFactory.getLogger("kestrune.datastore.health");

/**
 * `"missing"` also stands for a file that is there but can't be read.
 */
export type HealthSidecarAnswer =
  | { readonly found: true; readonly health: DatastoreHealth }
  | { readonly found: false; readonly reason: "missing" | "parse" | "schema" | "schema-version" };

export async function readHealthSidecar(datastoreDir: string): Promise<HealthSidecarAnswer> {
  let text: string;
  try {
    text = await readFile(sidecarPath(datastoreDir), "utf8");
  } catch (error) {
    // A datastore without a sidecar is an ordinary case, so only other errors are logged.
    if (!hasErrorCode(error, "ENOENT")) {
      const attributes = { datastoreDir, error: messageOf(error) };
      log.warn("Health sidecar unreadable — treating as missing", attributes);
    }
    return { found: false, reason: "missing" };
  }
  let content: unknown;
  try {
    content = JSON.parse(text);
  } catch {
    log.warn("Health sidecar JSON parse failed — treating as missing", { datastoreDir });
    return { found: false, reason: "parse" };
  }
  const { data: health, error } = DatastoreHealthSchema.safeParse(content);
  if (health) return { found: true, health };
  const issues = schemaIssues(error);
  log.warn("Health sidecar failed schema validation — treating as missing", { datastoreDir, issues });
  // One issue with the version is enough, even if other fields fail as well. For `[]` the issue
  // concerns the whole value, so its path is empty and the reason is `"schema"`.
  const isOtherVersion = error.issues.some(({ path }) => path.join(".") === "schemaVersion");
  return { found: false, reason: isOtherVersion ? "schema-version" : "schema" };
}

export async function writeHealthSidecar(datastoreDir: string, health: DatastoreHealth): Promise<void> {
  // Checked before writing, so a bad value such as a count of -1 leaves the former file in place.
  const { data: valid, error: invalid } = DatastoreHealthSchema.safeParse(health);
  if (!valid) {
    log.warn("Refusing to write malformed health sidecar", { datastoreDir, issues: schemaIssues(invalid) });
    return;
  }
  try {
    await AtomicOperations.atomicWrite(sidecarPath(datastoreDir), JSON.stringify(valid, null, 2));
  } catch (error) {
    log.warn("Failed to write health sidecar (non-fatal)", { datastoreDir, error: messageOf(error) });
  }
}

/** What the patch does not name stays as it was. */
export async function updateHealthSidecar(
  datastoreDir: string,
  datastoreGuid: string,
  patch: Partial<DatastoreHealth>,
): Promise<void> {
  const current = await readHealthSidecar(datastoreDir);
  // Later entries win: defaults, then what was read, then the identity and time, then the patch.
  // If nothing valid was read, `false` is spread, which adds nothing.
  await writeHealthSidecar(datastoreDir, {
    pendingCompactionCount: 0,
    indexIntegrity: "unknown",
    lastReconcile: null,
    invariantSummary: null,
    lastCommittedEventSequence: null,
    derivedStateAbandoned: null,
    ...(current.found && current.health),
    schemaVersion: DATASTORE_HEALTH_SCHEMA_VERSION,
    datastoreGuid,
    generatedAt: new Date().toISOString(),
    ...patch,
  });
}

function sidecarPath(datastoreDir: string): string {
  return join(datastoreDir, ".health.json");
}

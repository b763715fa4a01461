import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";
import { readEventMetadata } from "../data-archive-marker.ts";
import { listEventSequences } from "../event-folders.ts";
import { hasSnapshot } from "../newest-package.ts";
import type { HistoryRow } from "./history-row.ts";
import { isVerdictFresh } from "./is-verdict-fresh.ts";
import { findNewestEventTime } from "./query-datastore-history.ts";
import { type VerificationMarker, VerificationMarkerSchema } from "./verification-marker.ts";

/** What its package tells of an event that the vault doesn't know. */
export type FormerEvent = Pick<
  HistoryRow,
  "eventType" | "hasPackage" | "previousSequence" | "verdict" | "verdictFresh" | "verified"
> & { readonly eventSequence: number };

interface DatastoreWithPackages {
  readonly vaultDb: QueryConnection;
  readonly datastoreGuid: string;
  readonly datastoreDir: string;
}

const FILES_AT_ONCE = 32;
/** What the packages of rewinds name as their datasource. */
export const REWIND_PACKAGE = "rewind";

/**
 * To which event a source went back with the one whose package tells this. Nothing for other events, and 0 where a damaged
 * package doesn't tell it.
 */
export function findRewindTarget(metadata: Record<string, unknown> | null): number | undefined {
  if (metadata?.datasourceName !== REWIND_PACKAGE) return undefined;
  return Number(/^reconstruct-.*-(\d+)$/.exec(String(metadata.importId))?.[1] ?? 0);
}

const FIND_ORIGIN = `
  SELECT max(metadata ->> '$.rebuiltFrom') AS sequence FROM event_import
  WHERE datastore_guid = ? AND no_package AND json_valid(metadata)`;

/**
 * The events of a datastore from before its vault was rebuilt, the latest first, as far as their snapshots are still there.
 * To be called in a thread.
 */
export async function listFormerEvents({
  vaultDb,
  datastoreGuid,
  datastoreDir,
}: DatastoreWithPackages): Promise<FormerEvent[]> {
  const { sequence: origin = null } =
    vaultDb.get<{ sequence: number | null }>(FIND_ORIGIN, datastoreGuid) ?? {};
  if (origin === null) return [];
  const sequences = (await listEventSequences(datastoreDir)).filter((sequence) => sequence <= origin);
  const maxEventCtime = findNewestEventTime(vaultDb, datastoreGuid);
  const events = await mapConcurrently(sequences.toReversed(), FILES_AT_ONCE, async (eventSequence) => {
    if (!(await hasSnapshot(datastoreDir, eventSequence))) return undefined;
    // Without one that can be read, nobody could note that the snapshot is gone.
    const metadata = await readEventMetadata(datastoreDir, eventSequence).catch(() => null);
    if (!metadata) return undefined;
    const marker: Partial<VerificationMarker> =
      VerificationMarkerSchema.safeParse(metadata.verification).data ?? {};
    const { verdict = null, verifiedAt = null, verifierVersion = null } = marker;
    return {
      eventSequence,
      eventType: metadata.datasourceName === REWIND_PACKAGE ? "rewind" : "update",
      hasPackage: true,
      previousSequence: eventSequence > 1 ? eventSequence - 1 : null,
      verdict,
      verified: verdict !== null,
      verdictFresh: isVerdictFresh({ verdict, verifiedAt, verifierVersion, maxEventCtime }),
    } as const;
  });
  return events.filter((event) => event !== undefined);
}

import { eventPackageDir } from "../../../features/import-v2/packages/event-folders.ts";
import { filterEventsSince, readDatastoreEvents } from "../../../features/import-v2/packages/event-trace.ts";
import { measureEventPackageSize } from "../../../features/import-v2/packages/history/measure-event-package-size.ts";
import { readEventPackageMetadata } from "../../../features/import-v2/packages/history/read-event-package-metadata.ts";
import type { EventsAnswer, EventsRequest } from "./inspection-records.ts";

type TraceEvents = Extract<EventsAnswer, { found: true }>["events"];

export interface TraceTask extends Pick<EventsRequest, "limit" | "sinceIsoTimestamp"> {
  readonly datastoreDir: string;
}

export interface EventTask {
  readonly datastoreDir: string;
  readonly eventSequence: number;
}

/** What happened to the files of a datastore, the newest first. */
export async function listTraceEvents({
  datastoreDir,
  limit,
  sinceIsoTimestamp,
}: TraceTask): Promise<TraceEvents> {
  const events = filterEventsSince(await readDatastoreEvents(datastoreDir), sinceIsoTimestamp);
  return events
    .toReversed()
    .slice(0, limit)
    .map(({ type, ts, schemaVersion, ...payload }) => ({
      type,
      ts,
      schemaVersion,
      payload: "path" in payload ? { ...payload, path: shorten(payload.path, datastoreDir) } : payload,
    }));
}

export async function readEvent({ datastoreDir, eventSequence }: EventTask) {
  const eventDir = eventPackageDir(datastoreDir, eventSequence);
  const [read, packageSizeBytes] = await Promise.all([
    readEventPackageMetadata(eventDir),
    measureEventPackageSize(eventDir),
  ]);
  return { read, packageSizeBytes };
}

/** Nobody needs to know where the datastore itself lies. */
function shorten(path: string, datastoreDir: string): string {
  return path.startsWith(datastoreDir) ? path.slice(datastoreDir.length).replace(/^[/\\]/, "") : path;
}

/*
 * Decides whether a source can be brought up to date at set times, and sends the request that sets
 * this up. Each kind of source has an entry in one table, saying what it needs and which channel
 * and fields its request takes. useCanBeScheduled checks a source against that table, and for Roam
 * graphs against the backups found here as well. scheduleSource then builds the fields that the
 * kinds share and hands them to the entry. It repeats none of those checks, so callers have to ask
 * useCanBeScheduled first.
 */
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { ROAM_RESEARCH } from "../../../../shared/datasources/sources/roam-research.ts";
import type { ReadwiseDataset, ScheduleRequestInputs } from "../../../../shared/imports/schedule-requests.ts";
import { ask } from "../bridge/ask.ts";
import { findRoamBackups, useRoamBackups } from "../imports/found-sources/roam-backups.ts";
import { holdsHome } from "../imports/found-sources/use-found-homes.ts";
import { findImporter } from "../imports/importers.ts";
import { datasetOf } from "../imports/service-datasets.ts";

/**
 * Borrowed from the iMessage request, so a change to these fields there reaches the other kinds
 * too.
 */
type Common = Pick<
  ScheduleRequestInputs["handleCreateIMessageSchedule"],
  "schedule" | "datastoreId" | "datastoreConfig"
>;

interface Schedulable {
  /** Left out when all of its kind can be followed. */
  readonly canFollow?: (datastore: UiDatastore) => boolean;
  /** Whether it can be found again only by the folder that it came from. */
  readonly needsFolder: boolean;
  /**
   * Sends the request of its kind. Where needsFolder is set, sourceUri has been checked by
   * canBeScheduled, which is what the non-null assertions below lean on.
   */
  readonly schedule: (common: Common, datastore: UiDatastore) => Promise<unknown>;
}

const localAi: Schedulable = {
  needsFolder: true,
  // Two kinds share this entry, so the source's own datasourceName goes along as pluginId to tell
  // them apart.
  schedule: (common, { datasourceName: pluginId, sourceUri }) =>
    ask(V2TestIpcChannel.LOCAL_AI_CREATE_SCHEDULE, { ...common, pluginId, rootPath: sourceUri! }),
};

/** The kinds of sources that go on changing on this computer. */
const SCHEDULABLE: Readonly<Record<string, Schedulable>> = {
  filesystem: {
    needsFolder: true,
    schedule: (common, { sourceUri }) =>
      ask(V2TestIpcChannel.FILESYSTEM_CREATE_SCHEDULE, { ...common, rootPath: sourceUri! }),
  },
  imessage: {
    needsFolder: false,
    // A null or empty sourceUri spreads to nothing, so dbPath is then absent from the request
    // instead of being sent empty.
    schedule: (common, { sourceUri }) =>
      ask(V2TestIpcChannel.IMESSAGE_CREATE_SCHEDULE, { ...common, ...(sourceUri && { dbPath: sourceUri }) }),
  },
  "apple-notes": {
    needsFolder: false,
    schedule: (common, { sourceUri }) =>
      ask(V2TestIpcChannel.APPLE_NOTES_CREATE_SCHEDULE, {
        ...common,
        ...(sourceUri && { databasePath: sourceUri }),
      }),
  },
  [ROAM_RESEARCH.id]: {
    needsFolder: true,
    // The graph's name is looked up before anything is asked, so a graph without a backup here
    // rejects and no schedule is requested. The selection names this one graph alone.
    schedule: async ({ datastoreConfig, ...common }, datastore) =>
      ask(V2TestIpcChannel.ROAM_CREATE_SCHEDULE, {
        ...common,
        selection: { type: "selected", graphNames: [await findGraphName(datastore)] },
        datastoreConfig: { ...datastoreConfig, namePrefix: datastoreConfig.name },
      }),
  },
  readwise: {
    needsFolder: false,
    // A source whose dataset is not recognised is turned away here, which is what makes the cast
    // in the request below hold.
    canFollow: (datastore) => datasetOf(datastore) !== undefined,
    schedule: ({ datastoreConfig, ...common }, datastore) =>
      ask(V2TestIpcChannel.READWISE_CREATE_SCHEDULE, {
        ...common,
        datasets: [datasetOf(datastore) as ReadwiseDataset],
        datastoreConfig: { ...datastoreConfig, namePrefix: datastoreConfig.name },
      }),
  },
  "chromium-bookmarks": {
    needsFolder: true,
    schedule: (common, { sourceUri }) =>
      ask(V2TestIpcChannel.CHROMIUM_BOOKMARKS_CREATE_SCHEDULE, { ...common, profilePath: sourceUri! }),
  },
  "codex-local": localAi,
  "claude-code-local": localAi,
};

/** Whether there can be any such source. */
export const isSchedulingPossible = Object.keys(SCHEDULABLE).some((kind) => findImporter(kind));

/** Whether a source can be brought up to date by itself at set times. */
export function useCanBeScheduled(datastore: UiDatastore): boolean {
  const isGraph = datastore.datasourceName === ROAM_RESEARCH.id;
  // Called for every kind, since hooks must run in the same order on each render; enabled is false
  // for those that are not graphs.
  const backups = useRoamBackups({ enabled: isGraph });
  if (isGraph && !backups.some((backup) => holdsHome(datastore, backup))) return false;
  return canBeScheduled(datastore);
}

function canBeScheduled(datastore: UiDatastore): boolean {
  const { datasourceName, sourceUri, status } = datastore;
  const schedulable = SCHEDULABLE[datasourceName];
  // A kind missing from the table, a source that is not active and a kind without an importer all
  // end here.
  if (!schedulable || status !== "active" || !findImporter(datasourceName)) return false;
  // Compared with false on purpose: kinds without canFollow give undefined, which has to pass.
  if (schedulable.canFollow?.(datastore) === false) return false;
  // A filesystem source with a null sourceUri gives false, an iMessage source with the same gives
  // true.
  return Boolean(sourceUri) || !schedulable.needsFolder;
}

/** Has a source brought up to date at these times, from the next of them on. */
export async function scheduleSource(datastore: UiDatastore, cronExpression: string): Promise<void> {
  const { guid, name, description, datasourceName } = datastore;
  const schedule = { cronExpression, timezone: "local" };
  const common = {
    schedule,
    datastoreId: guid,
    datastoreConfig: { name, description },
    runImmediately: false,
  };
  // A kind that the table lacks would throw here.
  await SCHEDULABLE[datasourceName]!.schedule(common, datastore);
}

async function findGraphName(datastore: UiDatastore): Promise<string> {
  // The same test as in useCanBeScheduled, made on a new lookup, as the backup may have gone in
  // the meantime.
  const backup = (await findRoamBackups()).find((each) => holdsHome(datastore, each));
  if (!backup?.name) throw new Error("The backups of this graph are not on this computer.");
  return backup.name;
}

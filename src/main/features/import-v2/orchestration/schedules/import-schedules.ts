import {
  SCHEDULE_REQUESTS,
  type ScheduleCreation,
  type ScheduleHandlerName,
  type ScheduleRequests,
} from "../../../../../../shared/imports/schedule-requests.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { isLocalAiDatasource } from "../../plugins/local-ai/local-ai-profile.ts";
import { UserPathValidator } from "../user-path-validator.ts";
import { validateFdaAccess } from "../validate-fda-access.ts";
import {
  buildAppleNotesScheduleMetadata,
  buildChromiumBookmarksScheduleMetadata,
  buildFilesystemScheduleMetadata,
  buildIMessageScheduleMetadata,
  buildLocalAiScheduleMetadata,
  buildReadwiseScheduleMetadata,
} from "./build-schedule-metadata.ts";
import { createRoamSchedule, type ScheduleDiscovery } from "./create-roam-schedule.ts";
import { validateLocalAiScheduleBinding } from "./datastore-binding.ts";
import type { BaseDatastoreImportSchedule } from "./import-schedule.ts";
import { NewSchedule, NO_VAULT, refuse } from "./new-schedule.ts";
import { SCHEDULE_KINDS, type ScheduleKind } from "./schedule-kinds.ts";
import { evaluateScheduleCadence } from "./schedule-times.ts";

type Creator<Request> = (
  request: Request,
  schedule: NewSchedule,
  discovery: ScheduleDiscovery | undefined,
) => Promise<ScheduleCreation>;

type Creators = {
  readonly [Handler in ScheduleHandlerName]: readonly [ScheduleKind, Creator<ScheduleRequests[Handler]>];
};

type RequestForOne = Extract<
  ScheduleRequests[ScheduleHandlerName],
  { datastoreConfig: { readonly name: string } }
>;

/** The database is named by a setting, or is the program's own. */
const NO_FILE = { type: "data", data: {} } as const;

const CREATORS: Creators = {
  handleCreateRoamSchedule: [SCHEDULE_KINDS.roam, createRoamSchedule],
  handleCreateIMessageSchedule: [SCHEDULE_KINDS.iMessage, createIMessageSchedule],
  handleCreateFilesystemSchedule: [SCHEDULE_KINDS.folder, createFolderSchedule],
  handleCreateAppleNotesSchedule: [SCHEDULE_KINDS.appleNotes, createAppleNotesSchedule],
  handleCreateChromiumBookmarksSchedule: [SCHEDULE_KINDS.chromiumBookmarks, createBookmarksSchedule],
  handleCreateLocalAiSchedule: [SCHEDULE_KINDS.localAi, createLocalAiSchedule],
  handleCreateReadwiseSchedule: [SCHEDULE_KINDS.readwise, createReadwiseSchedule],
};

/**
 * Has datastores kept up to date with a source that goes on changing, in the active vault unless another one is named.
 * Never fails, but says why a request is refused.
 */
export async function createImportSchedule(
  handler: ScheduleHandlerName,
  request: unknown,
  {
    vaultId,
    discovery,
    logger,
  }: {
    readonly vaultId: string | undefined;
    readonly discovery: ScheduleDiscovery | undefined;
    readonly logger: NamedLogger;
  },
): Promise<ScheduleCreation> {
  const { success, data, error } = SCHEDULE_REQUESTS[handler].safeParse(request);
  if (!success) {
    const issues = error.issues.map(({ path, message }) => [...path, message].join(": "));
    return refuse(`The request for a schedule is not valid: ${issues.join(", ")}`);
  }
  // The schema of the same handler has let the request pass.
  const [kind, create] = CREATORS[handler] as readonly [ScheduleKind, Creator<typeof data>];
  try {
    return await create(data, new NewSchedule(kind, data, vaultId, logger), discovery);
  } catch (failure) {
    const message = messageOf(failure);
    logger.error(`Failed to create ${kind.nameInLog} schedule`, { error: message });
    return refuse(message);
  }
}

async function createIMessageSchedule(
  request: ScheduleRequests["handleCreateIMessageSchedule"],
  schedule: NewSchedule,
): Promise<ScheduleCreation> {
  const pluginConfig = { iMessageDbPath: request.dbPath };
  const missingAccess = await validateFdaAccess(
    { datasourceName: "imessage", source: NO_FILE, pluginConfig },
    "Full Disk Access is required for iMessage auto-import.",
  );
  if (missingAccess) return refuse(missingAccess);
  schedule.resolveScheduler();
  return scheduleOne(request, schedule, (vaultId) => buildIMessageScheduleMetadata(request, vaultId));
}

async function createFolderSchedule(
  request: ScheduleRequests["handleCreateFilesystemSchedule"],
  schedule: NewSchedule,
): Promise<ScheduleCreation> {
  schedule.resolveScheduler();
  if (!request.rootPath.trim()) return refuse("A folder must be selected before scheduling auto-update.");
  const build = (vaultId: string) => buildFilesystemScheduleMetadata(request, vaultId);
  return scheduleOne(request, schedule, build, () => {
    const cadence = evaluateScheduleCadence(request.schedule);
    return cadence.kind === "ok" ? findDenial(request.rootPath.trim()) : cadence.reason;
  });
}

async function createAppleNotesSchedule(
  request: ScheduleRequests["handleCreateAppleNotesSchedule"],
  schedule: NewSchedule,
): Promise<ScheduleCreation> {
  const pluginConfig = { databasePath: request.databasePath };
  const missingAccess = await validateFdaAccess({
    datasourceName: "apple-notes",
    source: NO_FILE,
    pluginConfig,
  });
  if (missingAccess) return refuse(missingAccess);
  schedule.resolveScheduler();
  return scheduleOne(request, schedule, (vaultId) => buildAppleNotesScheduleMetadata(request, vaultId));
}

async function createBookmarksSchedule(
  request: ScheduleRequests["handleCreateChromiumBookmarksSchedule"],
  schedule: NewSchedule,
): Promise<ScheduleCreation> {
  if (!request.profilePath.trim()) return refuse("The folder of a browser's profile must be selected.");
  schedule.resolveScheduler();
  const build = (vaultId: string) => buildChromiumBookmarksScheduleMetadata(request, vaultId);
  return scheduleOne(request, schedule, build, async () => findDenial(request.profilePath));
}

async function createLocalAiSchedule(
  request: ScheduleRequests["handleCreateLocalAiSchedule"],
  schedule: NewSchedule,
): Promise<ScheduleCreation> {
  const { datastoreId, pluginId, rootPath } = request;
  if (!rootPath.trim()) return refuse("A folder must be selected.");
  schedule.resolveScheduler();
  const build = (vaultId: string) => buildLocalAiScheduleMetadata(request, vaultId);
  return scheduleOne(request, schedule, build, async (vaultId) => {
    if (!isLocalAiDatasource(pluginId)) return `"${pluginId}" is no local AI tool that can be imported.`;
    return (await validateLocalAiScheduleBinding({ vaultId, datastoreId, rootPath })) ?? findDenial(rootPath);
  });
}

async function createReadwiseSchedule(
  request: ScheduleRequests["handleCreateReadwiseSchedule"],
  schedule: NewSchedule,
): Promise<ScheduleCreation> {
  schedule.resolveScheduler();
  const datasets = [...new Set(request.datasets)];
  if (datasets.length === 0) return refuse("Select at least one Readwise dataset to schedule.");
  if (request.datastoreId && datasets.length > 1) {
    return refuse("A datastore can follow only one Readwise dataset. Select the one that it holds.");
  }
  const vaultId = await schedule.findVaultId();
  if (!vaultId) return refuse(NO_VAULT);
  const obstacle = await schedule.findDatastoreObstacle(vaultId, "readwise");
  if (obstacle) return refuse(obstacle);
  const taskIds: string[] = [];
  for (const dataset of datasets) {
    taskIds.push(await schedule.register(buildReadwiseScheduleMetadata(request, vaultId, dataset), dataset));
  }
  return schedule.answerSeveral(taskIds);
}

async function scheduleOne(
  { datastoreId, datastoreConfig }: RequestForOne,
  schedule: NewSchedule,
  build: (vaultId: string) => BaseDatastoreImportSchedule,
  findObstacle: (vaultId: string) => string | undefined | Promise<string | undefined> = () => undefined,
): Promise<ScheduleCreation> {
  const vaultId = await schedule.findVaultId();
  if (!vaultId) return refuse(NO_VAULT);
  const record = build(vaultId);
  const obstacle =
    (await schedule.findDatastoreObstacle(vaultId, record.datasourceName)) ?? (await findObstacle(vaultId));
  if (obstacle) return refuse(obstacle);
  if (!datastoreId && !datastoreConfig.name.trim()) return refuse("The new datastore needs a name.");
  return schedule.answerOne(await schedule.register(record));
}

/** Says why the folder can't be imported by hand either. It may well be missing until the first run. */
function findDenial(folder: string): string | undefined {
  try {
    UserPathValidator.refuseDeniedPath(folder);
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}

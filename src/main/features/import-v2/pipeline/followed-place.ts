import { existsSync, statSync } from "node:fs";
import { z } from "zod";
import type { ImporterDescriptor } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { hasPlace } from "../../../../../shared/datasources/has-place.ts";
import { isSamePlace } from "../../../../../shared/datasources/is-same-place.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { deriveSourcePlace } from "../shared/derive-datastore-source-uri.ts";
import { areFilesNamed, isFromPiece, isNextState } from "../shared/source-files/earlier-source.ts";
import { isGone } from "../shared/source-files/place-of.ts";
import { findDrivesIn } from "./find-drives-in.ts";
import { getReadState } from "./gate/read-state.ts";
import { isNextPlace } from "./is-next-place.ts";
import { isRepair } from "./is-repair.ts";
import type { TransformationMetadata } from "./transformation-stage.ts";

const KEY = "followedPlace";

const FollowedPlaceSchema = z.object({
  /** Of an account, the service and, where it tells that, its number. */
  path: z.string(),
  /** The folders in it that lay on other drives. */
  drives: z.array(z.string()).optional(),
});
type FollowedPlace = Readonly<z.infer<typeof FollowedPlaceSchema>>;

/** What an import reads of a source that goes on changing where it lies. */
export interface ReadPlace {
  /** Of an account, the service and, where it tells that, its number. */
  readonly path: string;
  readonly isOfAccount?: boolean;
  /** Whether a program keeps it on this computer. */
  readonly isOfProgram?: boolean;
  /** Whether it is the source's own, or becomes it with this import. */
  readonly isOwn: boolean;
  /** Whether what is gone from there may go from the vault. */
  readonly isFollowed: boolean;
  /** Whether a person has said that there is no more. */
  readonly isToldWhole?: boolean;
  /** What the vault knows of the place that its source follows. */
  readonly noted: FollowedPlace | undefined;
}

const PLACE = "readPlace";

/** Nothing for exports, and for what doesn't read the source itself. The first answer counts for the whole import. */
export function findReadPlace(context: PipelineContext, vault: QueryConnection): ReadPlace | undefined {
  const known = context.getStageMetadata<{ readonly place: ReadPlace | undefined }>(PLACE);
  if (known) return known.place;
  const place = readPlace(context, vault);
  context.provide(PLACE, { place });
  return place;
}

function readPlace(context: PipelineContext, vault: QueryConnection): ReadPlace | undefined {
  const { input, refs } = context;
  const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === refs.datasourceName)?.importer;
  if (!importer || refs.isReparseMode || refs.regionScope || isRepair(context)) return undefined;
  const isFolderOfDocuments = areFilesNamed(context) && input.source.type === "directory";
  if (!importer.follows && !hasPlace(importer) && !isFolderOfDocuments) return undefined;
  const noted = readFollowedPlace(vault, refs.datastoreId!);
  if (importer.follows === "account") {
    const isFetched = input.source.type === "data" || input.metadata?.scheduleTaskId !== undefined;
    const path = isFetched ? accountOf(context) : deriveSourcePlace(input);
    const canLead = noted === undefined || input.takesOutMissing === true;
    const isOwn = isFetched && (canLead || noted.path === path);
    return { path, isOfAccount: true, isOwn, isFollowed: isFetched, noted };
  }
  const path = deriveSourcePlace(input);
  // What was unpacked is gone after the import, and a single document is no place.
  const isPacked = input.metadata?.originalSourceUri !== undefined;
  const isOfProgram = importer.guide.mainFile?.isInUse === true;
  const isFile = !isOfProgram && input.source.type !== "directory";
  const canLead = input.importType === "manual" && !isPacked && !isFile;
  const isOwn = path !== "" && isOwnPlace(path, importer, canLead, context, vault);
  const isFollowed = importer.follows !== undefined && !isPacked && !isFile;
  return { path, isOfProgram, isOwn, isFollowed, isToldWhole: input.takesOutMissing === true, noted };
}

/** Not every service tells whose token it is. */
function accountOf(context: PipelineContext): string {
  const { pluginMetadata } = context.getStageMetadata<TransformationMetadata>("transformation")!;
  const { account } = pluginMetadata;
  return [context.refs.datasourceName, account].filter((part) => typeof part === "string").join(" ");
}

function isOwnPlace(
  path: string,
  importer: ImporterDescriptor,
  canLead: boolean,
  context: PipelineContext,
  vault: QueryConnection,
): boolean {
  const { input, refs } = context;
  if (refs.eventType === "import") return true;
  if (isFromPiece(context)) return false;
  const sql = "SELECT source_uri AS place FROM datastore WHERE _id = ?";
  const own = vault.get<{ place: string | null }>(sql, refs.datastoreId)?.place ?? "";
  if (isSamePlace(own, path, importer)) return true;
  // Whatever runs by itself follows, and never leads.
  if (!canLead) return false;
  if (own === "" || input.takesOutMissing === true) return true;
  if (importer.guide.mainFile?.isInUse) return isNextPlace(own, path, context);
  // A next state goes on wherever it lies, also if the drive of the former one is only away.
  return isNextState(context) ? !getReadState(context)?.isOlder && !existsSync(own) : isGone(own);
}

/** Nothing for exports, and for sources that an earlier version has read last. */
export function readFollowedPlace(vault: QueryConnection, datastoreId: number): FollowedPlace | undefined {
  const text = createQueryBuilderDatastoreMetadataKv(vault).read(datastoreId, KEY);
  return text === null ? undefined : FollowedPlaceSchema.parse(JSON.parse(text));
}

/** From now on, what is there belongs to the source. */
export function noteFollowedPlace(vault: QueryConnection, datastoreId: number, place: ReadPlace): void {
  const drives = [...new Set([...findDrivesIn(place.path), ...findLostDrives(place)])];
  const note: FollowedPlace = { path: place.path, ...(drives.length > 0 && { drives }) };
  createQueryBuilderDatastoreMetadataKv(vault).write(datastoreId, KEY, JSON.stringify(note));
}

/**
 * The folders in a place that lay on drives which aren't connected now. Many systems remove such a folder together with its
 * drive: only a person can say that it was deleted.
 */
export const findLostDrives = ({ path, isToldWhole, noted }: ReadPlace): readonly string[] => {
  const own = statSync(path, { throwIfNoEntry: false });
  return (noted?.path === path ? (noted.drives ?? []) : []).filter((folder) => {
    const drive = statSync(folder, { throwIfNoEntry: false });
    return drive === undefined ? !isToldWhole : drive.dev === own?.dev;
  });
};

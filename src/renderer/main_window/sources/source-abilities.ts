import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { FILESYSTEM } from "../../../../shared/datasources/sources/filesystem.ts";
import { findImporter } from "../imports/importers.ts";
import { isWholePath } from "../imports/recognise-export.ts";

/** Nothing in it can be found or read any more. */
export const isBeingDeleted = ({ status }: UiDatastore): boolean => status === "deleting";

/** Whether there is an import of it that is done. */
export const canBeUpdated = ({ status }: UiDatastore): boolean => status === "active";

/** Whether there is an importer, too, that could do it again. */
export const canBeRepaired = (datastore: UiDatastore): boolean =>
  canBeUpdated(datastore) && findImporter(datastore.datasourceName) !== undefined;

/** Whether such sources follow a place or an account, so that updates take out what is gone from there. */
export const isFollowing = ({ datasourceName }: UiDatastore): boolean =>
  findImporter(datasourceName)?.follows !== undefined;

/** Whether its next update can do so. The first one of an older source only notes what it follows. */
export const isPlaceNoted = ({ metadata }: UiDatastore): boolean => metadata?.followedPlace === true;

/** Whether nobody has to bring a newer export: it comes from a service, or lies on this computer and is in use there. */
export function isFetchedHere({ datasourceName, sourceUri }: UiDatastore): boolean {
  const importer = findImporter(datasourceName);
  const isOfService = importer?.isRemote === true && !isWholePath(sourceUri ?? "");
  return isOfService || importer?.guide.mainFile?.isInUse === true || datasourceName === FILESYSTEM.id;
}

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

/** Whether updates take out of it what is gone from the place or the account that it follows. */
export const isFollowing = ({ datasourceName }: UiDatastore): boolean =>
  findImporter(datasourceName)?.follows !== undefined;

/** Whether nobody has to bring a newer export: it comes from a service, or lies on this computer and is in use there. */
export function isFetchedHere({ datasourceName, sourceUri }: UiDatastore): boolean {
  const importer = findImporter(datasourceName);
  const isOfService = importer?.isRemote === true && !isWholePath(sourceUri ?? "");
  return isOfService || importer?.guide.mainFile?.isInUse === true || datasourceName === FILESYSTEM.id;
}

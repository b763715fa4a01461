import type { ImporterDescriptor } from "../../../../../../shared/datasources/datasource-descriptor.ts";
import type {
  CountingCopies,
  CountingCopy,
} from "../../../../services/datastore/retention/find-counting-copies.ts";

export interface CopiesToRepair {
  /** The newest last: of what several hold, its state counts. */
  readonly read: readonly CountingCopy[];
  readonly unread: readonly string[];
}

/**
 * A repair reads what the newest import has read. Only single files are read together, where the importer can do that, and
 * none that is older than a missing one: that may have replaced it.
 */
export function chooseCopiesToRepair(
  { newest, copies, lastGone = 0, lost }: CountingCopies,
  { supportsMultipleFiles = false }: Pick<ImporterDescriptor, "supportsMultipleFiles">,
): CopiesToRepair {
  const areFiles = supportsMultipleFiles && copies.every(({ isFolder }) => !isFolder);
  const read = new Map<string, CountingCopy>();
  const others: string[] = lost.map(({ name }) => name);
  for (const copy of copies) {
    const { sequence, name } = copy;
    const isRead = sequence === newest.sequence || (areFiles && sequence > lastGone);
    if (isRead && !read.has(name)) read.set(name, copy);
    else others.push(name);
  }
  const unread = [...new Set(others)].filter((name) => !read.has(name));
  // A repair has kept several states at once, in this order.
  return { read: [...read.values()].sort((one, other) => one.sequence - other.sequence), unread };
}

/*
 * Finds the newest backup of each Roam graph on this computer and presents it as a home that can
 * be imported. The main process names the graphs, then each folder is looked into at the same time
 * as the others.
 */
import { useQuery } from "@tanstack/react-query";
import type { PathNode } from "../../../../../shared/channels/filesystem.ts";
import { V2TestIpcChannel } from "../../../../../shared/channels/import.ts";
import { ROAM_RESEARCH } from "../../../../../shared/datasources/sources/roam-research.ts";
import type { FoundRoamGraph } from "../../../../../shared/imports/found-sources.ts";
import { ask } from "../../bridge/ask.ts";
import type { AppHome } from "../app-homes.ts";
import { lookAt } from "../look-into-export.ts";

/** Each graph of which Roam's own program keeps backups on this computer. */
export const useRoamBackups = ({ enabled = true } = {}): readonly AppHome[] =>
  useQuery({ queryKey: ["roam-graphs"], queryFn: findRoamBackups, staleTime: 60_000, enabled }).data ?? [];

export async function findRoamBackups(): Promise<readonly AppHome[]> {
  const { graphs } = await ask(V2TestIpcChannel.ROAM_DISCOVER_GRAPHS);
  // Each graph yields a list of one home or none, so flattening drops the graphs without a backup.
  const found = await Promise.all(graphs.map(findLatestBackup));
  return found.flat();
}

async function findLatestBackup({
  name,
  path: folder,
  latestBackupFormat: format,
}: FoundRoamGraph): Promise<readonly AppHome[]> {
  if (!format) return [];
  const [graph] = await lookAt([folder]);
  // Gives a point in time in milliseconds, so larger means newer and the descending sort puts the
  // latest file first.
  const ageOf = ({ updatedAt }: PathNode) => new Date(updatedAt).getTime();
  const latest = (graph?.children ?? [])
    .filter((file) => !file.isDirectory && file.name.toLowerCase().endsWith(`.${format}`))
    .toSorted((one, other) => ageOf(other) - ageOf(one))[0];
  // path is the backup file itself, while folder keeps the place it was found in.
  return latest ? [{ kind: ROAM_RESEARCH.id, path: latest.path, isFile: true, name, folder }] : [];
}

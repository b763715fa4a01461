import { queryOptions, useQuery } from "@tanstack/react-query";
import { FilesystemIpcChannel, type PathNode } from "../../../../shared/channels/filesystem.ts";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { Recognition, SortedExports } from "../../../../shared/imports/recognition.ts";
import { ask } from "../bridge/ask.ts";
import { useVault } from "../queries/vault-context.ts";
import type { Importer } from "./importers.ts";
import { lookIntoFolder } from "./look-into-folder.ts";
import { type FoundExport, isWholePath } from "./recognise-export.ts";

/** More than that is not looked at: somebody may have chosen a whole disk. */
const MOST_ENTRIES = 10_000;

/** What lies at the paths. Those at which there is nothing are left out. */
export async function lookAt(paths: readonly string[]): Promise<readonly PathNode[]> {
  const found = await Promise.all(
    paths.map((path) => ask(FilesystemIpcChannel.VALIDATE_PATH, { path, mostEntries: MOST_ENTRIES })),
  );
  return found.flatMap((each) => (each?.validPath ? [each.metadata as PathNode] : []));
}

/** What each of the files and folders is that were chosen together. */
export const sortOut = (paths: readonly string[]): Promise<SortedExports> =>
  ask(V2TestIpcChannel.SORT_EXPORTS, { paths });

/** Whether an importer takes all of the files together: some services hand out one export in parts. */
export async function isOneExport(paths: readonly string[], kind: string): Promise<boolean> {
  const { exports } = await ask(V2TestIpcChannel.RECOGNISE_EXPORT, { paths, kind });
  return exports.length === 1 && exports[0]!.files?.length === paths.length;
}

/** Without an importer, nobody has said yet what the files and folders are. */
export const recognitionOf = (paths: readonly string[], importer: Importer | undefined, vaultId: string) =>
  queryOptions({
    queryKey: ["export", vaultId, importer?.id, ...paths],
    queryFn: () =>
      importer!.id === "filesystem" ? lookIntoFolder(paths[0]!) : recognise(paths, importer!.id, vaultId),
    enabled: importer !== undefined && paths.length > 0 && paths.every(isWholePath),
    staleTime: 0,
  });

/** What an importer makes of the chosen files and folders. */
export const useRecognition = (paths: readonly string[], importer: Importer) =>
  useQuery(recognitionOf(paths, importer, useVault().id));

async function recognise(
  paths: readonly string[],
  kind: string,
  vaultId: string,
): Promise<Recognition<FoundExport>> {
  const recognition = await ask(V2TestIpcChannel.RECOGNISE_EXPORT, { paths, kind });
  const [latest, ...others] = recognition.exports;
  if (!latest) return recognition;
  const owner = await ask(V2TestIpcChannel.FIND_SOURCE_OF_EXPORT, { path: latest.path, kind, vaultId });
  return { ...recognition, exports: [{ ...latest, owner }, ...others] };
}

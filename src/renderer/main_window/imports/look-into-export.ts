import { useQuery } from "@tanstack/react-query";
import {
  FilesystemIpcChannel,
  type PathNode,
  type PathValidation,
} from "../../../../shared/channels/filesystem.ts";
import { ask } from "../bridge/ask.ts";
import type { Importer } from "./importers.ts";
import { lookIntoFolder } from "./look-into-folder.ts";
import { isWholePath, MOST_ENTRIES, type Recognition, recogniseExport } from "./recognise-export.ts";

/** What lies at the paths. Those at which there is nothing are left out. */
export async function lookAt(paths: readonly string[]): Promise<readonly PathNode[]> {
  const found = await Promise.all(
    paths.map((path) =>
      ask<PathValidation | undefined>(FilesystemIpcChannel.VALIDATE_PATH, {
        path,
        mostEntries: MOST_ENTRIES,
      }),
    ),
  );
  return found.flatMap((each) => (each?.validPath ? [each.metadata as PathNode] : []));
}

/** What an importer makes of the chosen files and folders. */
export const useRecognition = (paths: readonly string[], importer: Importer) =>
  useQuery({
    queryKey: ["export", importer.id, ...paths],
    queryFn: async (): Promise<Recognition> => {
      if (importer.id === "filesystem") return lookIntoFolder(paths[0]!);
      const chosen = await lookAt(paths);
      if (chosen.length === 0) return { exports: [], obstacle: "There is nothing at this path." };
      return recogniseExport(chosen, importer);
    },
    enabled: paths.length > 0 && paths.every(isWholePath),
    staleTime: 0,
  });

import { useQuery } from "@tanstack/react-query";
import {
  FilesystemIpcChannel,
  type PathNode,
  type PathValidation,
} from "../../../../shared/channels/filesystem.ts";
import { ask } from "../bridge/ask.ts";
import { guideOf } from "./import-guides.ts";
import type { Importer } from "./importers.ts";
import { isWholePath, MOST_ENTRIES, type Recognition, recogniseExport } from "./recognise-export.ts";

/** What lies at a path. */
export const useRecognition = (path: string, importer: Importer) =>
  useQuery({
    queryKey: ["export", importer.id, path],
    queryFn: async (): Promise<Recognition> => {
      const request = { path, mostEntries: MOST_ENTRIES };
      const found = await ask<PathValidation | undefined>(FilesystemIpcChannel.VALIDATE_PATH, request);
      if (!found?.validPath) return { exports: [], obstacle: "There is nothing at this path." };
      return recogniseExport(found.metadata as PathNode, importer, guideOf(importer));
    },
    enabled: isWholePath(path),
    staleTime: 0,
  });

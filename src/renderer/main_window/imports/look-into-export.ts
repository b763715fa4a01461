import { useQuery } from "@tanstack/react-query";
import type { PathNode } from "../../../../shared/channels/filesystem.ts";
import { guideOf } from "./import-guides.ts";
import type { Importer } from "./importers.ts";
import { isWholePath, type Recognition, recogniseExport } from "./recognise-export.ts";
import { lookAt } from "./start-import.ts";

const SHOWN_ENTRIES = 5;

/** What lies at a path. A folder can hold far more than is worth remembering. */
export interface FoundExport extends Omit<PathNode, "children"> {
  readonly recognition: Recognition;
  /** The largest of what a folder holds. */
  readonly entries: readonly Omit<PathNode, "children">[];
  readonly entryCount: number;
}

/** Null when there is nothing at the path. */
export function useFoundExport(path: string, importer: Importer) {
  return useQuery({
    queryKey: ["export", importer.id, path],
    queryFn: async (): Promise<FoundExport | null> => {
      const found = await lookAt(path);
      if (!found) return null;
      const { children = [], ...node } = found;
      const entries = children.map(({ children: _, ...entry }) => entry);
      return {
        ...node,
        recognition: recogniseExport(found, importer, guideOf(importer)),
        entries: entries.toSorted((a, b) => b.size - a.size).slice(0, SHOWN_ENTRIES),
        entryCount: entries.length,
      };
    },
    enabled: isWholePath(path),
    staleTime: 0,
  });
}

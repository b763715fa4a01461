import { useEffect, useState } from "react";
import { useStore } from "../../bridge/store.ts";
import type { Entry } from "./block-rows.ts";
import type { RowId } from "./paged-rows.ts";
import type { RowTree } from "./row-tree.ts";
import type { RowWindow } from "./row-window.ts";
import { useRowChanges, versionOf } from "./use-row-changes.ts";

interface OpenedFoldersProps {
  readonly tree: RowTree<Entry>;
  readonly window: RowWindow;
  readonly isFiltered: boolean;
}

/**
 * Folders that open by themselves. What a filter finds in them should be seen: they open as they come into sight, one
 * after another. And a list that consists of one folder would tell nothing.
 */
export function OpenedFolders({ tree, window, isFiltered }: OpenedFoldersProps) {
  const drawn = useStore(window.drawn);
  const { first, last } = isFiltered ? drawn : { first: 0, last: tree.total === 1 ? 0 : -1 };
  const version = useRowChanges(tree, versionOf);
  // Whoever closes one wants it closed.
  const [opened] = useState(() => new Set<RowId>());
  const [isOpening, setOpening] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version stands for what the tree holds
  useEffect(() => {
    if (isOpening) return;
    for (let index = first; index <= last; index += 1) {
      const row = tree.at(index)?.row;
      if (!row?.treeHasChildren || opened.has(row._id)) continue;
      opened.add(row._id);
      setOpening(true);
      void tree.open(row._id).finally(() => setOpening(false));
      return;
    }
  }, [tree, version, first, last, opened, isOpening]);
  return null;
}

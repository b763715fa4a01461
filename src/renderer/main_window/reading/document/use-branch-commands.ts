/*
 * Offers palette commands that step to the previous or next branch of a document, as long as it
 * has a branch path. The hook is called either way and gets an empty list without one, because
 * hooks may not be called conditionally.
 */
import { ChevronLeft, ChevronRight } from "lucide-react";
import { useStore } from "../../bridge/store.ts";
import { useCommands } from "../../palette/commands.ts";
import type { OpenDocument } from "./open-document.ts";

const KEYWORDS = "branch edited question another answer";

/** For who doesn't want to reach for the steppers in the text. */
export function useBranchCommands(document: OpenDocument): void {
  const hasBranches = useStore(document.branches.path) !== null;
  // Made anew in each render; group and keywords are the same for both and are added below.
  const commands = [
    {
      id: "document-previous-branch",
      title: "Show the previous version",
      icon: ChevronLeft,
      run: () => document.stepBranch(-1),
    },
    {
      id: "document-next-branch",
      title: "Show the next version",
      icon: ChevronRight,
      run: () => document.stepBranch(1),
    },
  ];
  useCommands(
    hasBranches ? commands.map((command) => ({ ...command, group: "Document", keywords: KEYWORDS })) : [],
  );
}

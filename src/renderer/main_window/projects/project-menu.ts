/*
 * Builds the menu of a project in two groups, with deletion alone in the second. Archiving and
 * restoring act at once, while renaming and deleting only raise a question that a dialog then
 * asks. A project with any status but "active" gets Restore in place of Archive.
 */
import { Archive, ArchiveRestore, Pencil, Trash2 } from "lucide-react";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { askWithin } from "../ask/composer/ask-about.ts";
import { packProject } from "../packages/pack-project.ts";
import type { MenuGroups } from "../primitives/menu.tsx";
import { archiveProject, unarchiveProject } from "./change-project.ts";
import { askAboutProject } from "./project-question.ts";

/** What can be done with a project from every list that shows it. */
export const projectMenu = (vaultId: string, project: ProjectResponse): MenuGroups => [
  [
    askWithin({ kind: "project", id: project._id }),
    { label: "Rename", icon: Pencil, onSelect: () => askAboutProject({ kind: "rename", project }) },
    project.status === "active"
      ? { label: "Archive", icon: Archive, onSelect: () => void archiveProject(vaultId, project) }
      : {
          ...{ label: "Restore", icon: ArchiveRestore },
          // The menu doesn't wait for the result; void marks the promise as dropped on purpose.
          onSelect: () => void unarchiveProject(vaultId, project),
        },
    packProject(vaultId, project),
  ],
  [
    {
      ...{ label: "Delete", icon: Trash2, danger: true },
      onSelect: () => askAboutProject({ kind: "delete", project }),
    },
  ],
];

/*
 * Draws one checkbox for each active project and sends a change to the vault as soon as a box is
 * clicked. What a box shows comes from two sources: the stored links and, while a change is under
 * way, the choice just made. An error from reading the links or from changing them appears below
 * the boxes.
 */
import { useMutation } from "@tanstack/react-query";
import { FolderKanban } from "lucide-react";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { Button } from "../primitives/button.tsx";
import { CheckboxField } from "../primitives/checkbox.tsx";
import { Dialog } from "../primitives/dialog.tsx";
import { Problem } from "../problems/problem.tsx";
import { askAboutProject } from "../projects/project-question.ts";
import { useActiveProjects } from "../projects/use-projects.ts";
import { useVault } from "../queries/vault-context.ts";
import { linkToProject } from "./link-to-project.ts";
import { useProjectLinks } from "./use-project-links.ts";

interface ProjectsDialogProps {
  readonly collection: ListedCollection;
  readonly onClose: () => void;
}

/** Lets people say to which projects a collection belongs. Each choice takes effect at once. */
export function ProjectsDialog({ collection, onClose }: ProjectsDialogProps) {
  const { _id: collectionId, name } = collection;
  const { id: vaultId } = useVault();
  const { data: projects = [] } = useActiveProjects();
  const { data: links, error } = useProjectLinks();
  // The boxes are disabled while this runs, so one choice at a time is under way and `variables`
  // can only mean that one.
  const linking = useMutation({
    mutationFn: (choice: { projectId: number; isLinked: boolean }) =>
      linkToProject(vaultId, { collectionId, ...choice }),
  });
  // The project being changed shows its new state before the links have it. Ticking project 7
  // makes isIn(7) true at once, while the other projects still go by the links. Once the change
  // has ended, project 7 goes by the links too, so a failed choice falls back. Without links each
  // box is empty.
  const isIn = (projectId: number): boolean =>
    linking.isPending && linking.variables.projectId === projectId
      ? linking.variables.isLinked
      : links?.some((link) => link.collectionId === collectionId && link.projectId === projectId) === true;
  // The collection goes along with the question, and this dialog is closed first.
  const addProject = () => {
    onClose();
    askAboutProject({ kind: "create", collection });
  };
  return (
    <Dialog
      title={`Add “${name}” to a project`}
      description="Its page then leads to the collection. What the project’s assistant may read stays the same."
      width="small"
      onClose={onClose}
      actions={
        <>
          <Button icon={FolderKanban} onClick={addProject}>
            New project
          </Button>
          <Button kind="primary" onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      <div className="flex max-h-72 flex-col gap-2.5 overflow-y-auto py-1">
        {projects.map((project) => (
          <CheckboxField
            key={project._id}
            label={project.name}
            checked={isIn(project._id)}
            disabled={!links || linking.isPending}
            onChange={(isLinked) => linking.mutate({ projectId: project._id, isLinked })}
          />
        ))}
        {projects.length === 0 && <p className="text-text-secondary">There is no project yet.</p>}
      </div>
      {(error ?? linking.error) && (
        <Problem what="The collection could not be added." error={error ?? linking.error} />
      )}
    </Dialog>
  );
}

import { useState } from "react";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { notify } from "../notifications/notify.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { TextField } from "../primitives/field.tsx";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { goTo, parseRoute } from "../routing/route.ts";
import { changeProject, deleteProject } from "./change-project.ts";
import { NewProjectDialog } from "./new-project-dialog.tsx";
import type { ProjectQuestion } from "./project-question.ts";

interface ProjectDialogsProps {
  readonly question: ProjectQuestion;
  readonly onClose: () => void;
}

/** The dialog for what is asked about projects. */
export default function ProjectDialogs({ question, onClose }: ProjectDialogsProps) {
  if (question.kind === "create") return <NewProjectDialog source={question.source} onClose={onClose} />;
  const Question = question.kind === "rename" ? RenameProject : DeleteProject;
  return <Question project={question.project} onClose={onClose} />;
}

interface OneProjectProps {
  readonly project: ProjectResponse;
  readonly onClose: () => void;
}

function RenameProject({ project, onClose }: OneProjectProps) {
  const { id: vaultId } = useVault();
  const [name, setName] = useState(project.name);
  const rename = async () => {
    if (name.trim() !== project.name) await changeProject(vaultId, project, { name: name.trim() });
    onClose();
  };
  return (
    <FormDialog
      title={`Rename “${project.name}”`}
      submitLabel="Rename"
      values={name}
      isReady={name.trim() !== ""}
      failure="The project could not be renamed."
      onSubmit={rename}
      onClose={onClose}
    >
      <TextField
        label="Name"
        value={name}
        autoFocus
        maxLength={120}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setName(event.target.value)}
      />
    </FormDialog>
  );
}

function DeleteProject({ project, onClose }: OneProjectProps) {
  const { id: vaultId } = useVault();
  const { _id, name } = project;
  const remove = async () => {
    await deleteProject(vaultId, project);
    const [part, id] = parseRoute(window.location.hash).parts;
    if (part === "projects" && Number(id) === _id) goTo("/projects", {}, { replace: true });
    notify("success", `Deleted “${name}”`);
  };
  return (
    <ConfirmDialog
      title={`Delete “${name}”?`}
      consequence="Its documents, its conversations and its assistant are deleted, which can’t be undone. The sources that it covers stay as they are."
      confirmLabel="Delete project"
      typeToConfirm={name.trim()}
      failure="The project could not be deleted."
      onConfirm={remove}
      onClose={onClose}
    />
  );
}

import { useRef, useState } from "react";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { TextField } from "../primitives/field.tsx";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { goTo } from "../routing/route.ts";
import { createProject } from "./change-project.ts";
import { changeScope } from "./scope/change-scope.ts";
import { ScopeChooser } from "./scope/scope-chooser.tsx";
import { useScopeChoice } from "./scope/use-scope-choice.ts";

/** A name is enough. What the project covers can be chosen at once or later. */
export function NewProjectDialog({ onClose }: { readonly onClose: () => void }) {
  const { id: vaultId } = useVault();
  const [name, setName] = useState("");
  const choice = useScopeChoice([]);
  // Who tries again, since not all could be chosen, wants no second project.
  const created = useRef<ProjectResponse>(undefined);
  const create = async () => {
    created.current ??= await createProject(vaultId, name.trim());
    const { _id: projectId } = created.current;
    await changeScope({ vaultId, projectId }, { added: choice.wanted, removed: [] });
    onClose();
    goTo(`/projects/${projectId}`);
  };
  return (
    <FormDialog
      title="New project"
      description="A place for one matter, such as a move or a book: with documents of its own, and an assistant that reads only what you choose."
      width="normal"
      submitLabel="Create"
      values={[name, choice.wanted]}
      isReady={name.trim() !== ""}
      failure="The project could not be created."
      onSubmit={create}
      onClose={onClose}
    >
      <TextField
        label="Name"
        value={name}
        autoFocus
        maxLength={120}
        onChange={(event) => setName(event.target.value)}
      />
      <ScopeChooser choice={choice} />
    </FormDialog>
  );
}

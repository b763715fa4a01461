/*
 * Asks for a name and sources, then creates the project and opens it. Creation comes first because
 * all later steps need the new id. The dialog closes as soon as the project exists; the collection
 * and the sources are added one after the other behind it, and each failure there becomes a notice
 * of its own.
 */
import { useState } from "react";
import { linkToProject } from "../collections/link-to-project.ts";
import { notify } from "../notifications/notify.ts";
import { TextField } from "../primitives/field.tsx";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo } from "../routing/route.ts";
import { createProject } from "./change-project.ts";
import { newProjectId } from "./new-project.ts";
import type { NewProjectQuestion } from "./project-question.ts";
import { changeScope } from "./scope/change-scope.ts";
import { ScopeChooser } from "./scope/scope-chooser.tsx";
import { chooseSource } from "./scope/scope-draft.ts";
import { useScopeChoice } from "./scope/use-scope-choice.ts";

interface NewProjectDialogProps {
  readonly question: NewProjectQuestion;
  readonly onClose: () => void;
}

/** A name is enough. What the project covers can be chosen at once or later. */
export function NewProjectDialog({ question: { source, collection }, onClose }: NewProjectDialogProps) {
  const { id: vaultId } = useVault();
  const [name, setName] = useState("");
  // Opened from a source, the choice begins with that source; otherwise it begins empty.
  const choice = useScopeChoice(source ? chooseSource([], source, true) : []);
  const create = async () => {
    // If this rejects, nothing below runs: the dialog isn't closed and the error goes to the form.
    // From onClose on, no form is left to show an error, so the later requests catch theirs. The
    // new id is set before the route changes, so that the project's page can find it when it first
    // renders.
    const { _id: projectId } = await createProject(vaultId, name.trim());
    onClose();
    newProjectId.set(projectId);
    goTo(`/projects/${projectId}`);
    if (collection) {
      await linkToProject(vaultId, { collectionId: collection._id, projectId, isLinked: true }).catch(
        (error: unknown) =>
          notify("error", `“${collection.name}” could not be added. ${explainBriefly(error)}`),
      );
    }
    // Reached even when the collection could not be added, since that error was caught above. The
    // project then stays, and its sources are still chosen.
    await changeScope({ vaultId, projectId }, { added: choice.wanted, removed: [] }).catch((error: unknown) =>
      notify("error", `Its sources could not be chosen. ${explainBriefly(error)}`),
    );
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

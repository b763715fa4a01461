/*
 * Shows the dialog for whatever question about a project stands in the shared store, and nothing
 * while that is null. Other code opens a dialog by setting the question, and closing sets it back
 * to null. Creating has a dialog of its own; renaming and deleting share their props and are drawn
 * by the same line. Before deleting, two queries find out what would go along and whether copies
 * of conversations are kept.
 */
import { useQuery } from "@tanstack/react-query";
import type { ConversationCopy } from "../../../../shared/agent/remembered.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { KeptCopyNote } from "../ask/conversations/kept-copy-note.tsx";
import { runAction } from "../bridge/run-action.ts";
import { useStore } from "../bridge/store.ts";
import { notify } from "../notifications/notify.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { RenameDialog } from "../primitives/rename-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { goTo, parseRoute } from "../routing/route.ts";
import { listWhatGoes } from "../sources/list-what-goes.ts";
import { OldDatabaseNote, useDeletionPreview } from "../sources/what-goes-along.tsx";
import { changeProject, deleteProject } from "./change-project.ts";
import { NewProjectDialog } from "./new-project-dialog.tsx";
import { projectQuestion } from "./project-question.ts";

const close = () => projectQuestion.set(null);

/** The dialog for what is asked about projects. */
export default function ProjectDialogs() {
  const question = useStore(projectQuestion);
  if (!question) return null;
  if (question.kind === "create") return <NewProjectDialog question={question} onClose={close} />;
  // With "create" dealt with above, only the two kinds that carry a project are left. A further
  // kind would land in DeleteProject unless it gets its own case.
  const Question = question.kind === "rename" ? RenameProject : DeleteProject;
  return <Question project={question.project} onClose={close} />;
}

interface OneProjectProps {
  readonly project: ProjectResponse;
  readonly onClose: () => void;
}

function RenameProject({ project, onClose }: OneProjectProps) {
  const { id: vaultId } = useVault();
  return (
    <RenameDialog
      name={project.name}
      failure="The project could not be renamed."
      maxLength={120}
      onRename={(name) => changeProject(vaultId, project, { name })}
      onClose={onClose}
    />
  );
}

function DeleteProject({ project, onClose }: OneProjectProps) {
  const { id: vaultId } = useVault();
  const { _id, name, datastoreId } = project;
  // For vault "a" and project 7 this is "project:a:7". The vault is part of it because the query
  // key must tell projects of different vaults apart.
  const agentId = `project:${vaultId}:${_id}`;
  // A stale time of 0 makes the query ask again each time the dialog opens, though an earlier
  // answer may show until then. The dialog doesn't wait for it: the note about copies appears once
  // data with at least one snapshot is there.
  const { data } = useQuery({
    queryKey: ["conversation-copies", agentId],
    queryFn: () =>
      runAction<{ readonly snapshots: readonly ConversationCopy[] }>("memory.snapshot.list", { agentId }),
    staleTime: 0,
  });
  // Confirming stays disabled while this is pending, so that nobody agrees before the list of what
  // goes is known.
  const { data: preview, isPending } = useDeletionPreview({ datastoreIds: [datastoreId] });
  const own = ["Its documents", "its conversations", "its assistant"];
  const remove = async () => {
    // If this rejects, the steps below don't run: the address stays and no success is reported.
    await deleteProject(vaultId, project);
    const [part, id] = parseRoute(window.location.hash).parts;
    // The address is read after the deletion, as the user may be on a list or another page by
    // then. Only the deleted project's own page is left, whichever of its views is open. Parts of
    // an address are text, hence Number. Replacing the entry keeps Back from leading to a project
    // that is gone.
    if (part === "projects" && Number(id) === _id) goTo("/projects", {}, { replace: true });
    notify("success", `Deleted “${name}”`);
  };
  return (
    <ConfirmDialog
      title={`Delete “${name}”?`}
      consequence={
        <>
          <p>
            {listWhatGoes(preview, "it", own)} are deleted, which can’t be undone. The sources that it covers
            stay as they are.
          </p>
          <OldDatabaseNote preview={preview} it="it" onLeave={onClose} />
          {data && data.snapshots.length > 0 && <KeptCopyNote it="it" onLeave={onClose} />}
        </>
      }
      isReady={!isPending}
      confirmLabel="Delete project"
      typeToConfirm={name.trim()}
      failure="The project could not be deleted."
      onConfirm={remove}
      onClose={onClose}
    />
  );
}

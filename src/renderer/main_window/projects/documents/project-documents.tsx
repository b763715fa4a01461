import { Bot, Ellipsis, FolderOutput, Pencil, Plus, Trash2 } from "lucide-react";
import { useEffect, useState } from "react";
import type { DocumentView } from "../../../../../shared/projects/project-documents.ts";
import type { ProjectResponse } from "../../../../../shared/projects/project-record.ts";
import { remembered } from "../../bridge/remembered.ts";
import { useStore } from "../../bridge/store.ts";
import { askToExport } from "../../exports/export-request.ts";
import { cx } from "../../primitives/cx.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu, type MenuGroups } from "../../primitives/menu.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { useVault } from "../../queries/vault-context.ts";
import { goTo, useRoute } from "../../routing/route.ts";
import { newProjectId } from "../new-project.ts";
import { DocumentEditor, INSTRUCTION_COMMAND } from "./document-editor.tsx";
import { DocumentDialog, type DocumentQuestion } from "./document-question.tsx";
import type { DocumentSession } from "./document-session.ts";
import { sessionOf } from "./document-sessions.ts";
import { useDocuments } from "./use-documents.ts";

/** Which document was open last in each project. */
const openDocuments = remembered<Readonly<Record<string, string>>>("project-documents", {});

const keepOpen = (place: string, id: string): void => openDocuments.set((open) => ({ ...open, [place]: id }));

/** What is written in a project: its own document and the further ones, of which one is open. */
export function ProjectDocuments({ of }: { readonly of: ProjectResponse }) {
  const { id: vaultId } = useVault();
  const { _id: projectId } = of;
  const project = { vaultId, projectId };
  const place = `${vaultId} ${projectId}`;
  const { data: documents, error, refetch } = useDocuments(project);
  const { path, params } = useRoute();
  const known = useStore(openDocuments)[place];
  const wanted = params.document ?? known;
  useEffect(() => {
    if (params.document) keepOpen(place, params.document);
  }, [place, params.document]);
  const [createdId, setCreatedId] = useState<string>();
  const isNewProject = useStore(newProjectId) === projectId;
  useEffect(() => () => newProjectId.set((id) => (id === projectId ? undefined : id)), [projectId]);
  const [question, setQuestion] = useState<DocumentQuestion | null>(null);
  if (!documents) {
    return error ? (
      <Problem what="The documents could not be read." error={error} onRetry={() => void refetch()} />
    ) : (
      <SkeletonLines />
    );
  }
  const show = ({ id }: DocumentView) => {
    keepOpen(place, id);
    goTo(path, {}, { replace: true });
  };
  const shown = documents.find(({ id }) => id === wanted) ?? documents[0];
  const session = shown && sessionOf(shown.isDefault ? project : { ...project, viewId: shown.id });
  return (
    <>
      <nav aria-label="Documents" className="mb-5 flex flex-wrap items-center gap-1">
        {documents.map((document) => (
          <button
            key={document.id}
            type="button"
            aria-current={document === shown ? "page" : undefined}
            onClick={() => show(document)}
            className={cx(
              "h-7 max-w-72 truncate rounded-md px-2.5 transition-colors",
              document === shown
                ? "bg-surface-2 font-medium"
                : "text-text-secondary hover:bg-surface-2 hover:text-text-primary",
            )}
          >
            {document.name}
          </button>
        ))}
        <IconButton icon={Plus} label="New document" onClick={() => setQuestion({ kind: "create" })} />
        {session && (
          <Menu groups={() => menuOf(of, shown, session, setQuestion)}>
            <IconButton icon={Ellipsis} label={`More about “${shown.name}”`} className="ml-auto" />
          </Menu>
        )}
      </nav>
      {session && (
        <DocumentEditor
          key={shown.id}
          name={shown.name}
          isNew={shown.id === createdId || (isNewProject && shown.isDefault)}
          session={session}
        />
      )}
      {question && (
        <DocumentDialog
          project={project}
          datastoreId={of.datastoreId}
          question={question}
          onCreated={(document) => {
            setCreatedId(document.id);
            show(document);
          }}
          onClose={() => setQuestion(null)}
        />
      )}
    </>
  );
}

function menuOf(
  project: ProjectResponse,
  document: DocumentView,
  session: DocumentSession,
  ask: (question: DocumentQuestion) => void,
): MenuGroups {
  const exporting = {
    label: "Export",
    icon: FolderOutput,
    onSelect: () => askToExport({ project, document }),
  };
  if (document.isDefault) {
    const marking = {
      label: INSTRUCTION_COMMAND,
      icon: Bot,
      disabled: session.isInstruction === undefined,
      isChecked: session.isInstruction === true,
      onSelect: () => session.toggleInstruction(),
    };
    return [[marking], [exporting]];
  }
  return [
    [exporting, { label: "Rename", icon: Pencil, onSelect: () => ask({ kind: "rename", document }) }],
    [{ label: "Delete", icon: Trash2, danger: true, onSelect: () => ask({ kind: "delete", document }) }],
  ];
}

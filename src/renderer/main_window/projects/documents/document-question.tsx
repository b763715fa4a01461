import { useState } from "react";
import type { DocumentView } from "../../../../../shared/projects/project-documents.ts";
import type { OfProject } from "../../../../../shared/projects/project-requests.ts";
import { TextField } from "../../primitives/field.tsx";
import { FormDialog } from "../../primitives/form-dialog.tsx";
import { DeleteDocumentDialog } from "./delete-document-dialog.tsx";
import { createDocument, renameDocument } from "./use-documents.ts";

/** What the user is asked about the documents of a project. */
export type DocumentQuestion =
  { readonly kind: "create" } | { readonly kind: "rename" | "delete"; readonly document: DocumentView };

interface DocumentDialogProps {
  readonly project: OfProject;
  readonly datastoreId: number;
  readonly question: DocumentQuestion;
  readonly onCreated: (document: DocumentView) => void;
  readonly onClose: () => void;
}

export function DocumentDialog({ project, datastoreId, question, onCreated, onClose }: DocumentDialogProps) {
  const document = question.kind === "create" ? undefined : question.document;
  const [name, setName] = useState(document?.name ?? "");
  if (document && question.kind === "delete") {
    const ofProject = { project, datastoreId };
    return <DeleteDocumentDialog {...ofProject} document={document} onClose={onClose} />;
  }
  const submit = async () => {
    if (document) await renameDocument(project, document, name);
    else onCreated(await createDocument(project, name));
    onClose();
  };
  return (
    <FormDialog
      title={document ? `Rename “${document.name}”` : "New document"}
      submitLabel={document ? "Rename" : "Create"}
      values={name}
      isReady={name.trim() !== ""}
      failure={document ? "The document could not be renamed." : "The document could not be created."}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField label="Name" value={name} autoFocus onChange={(event) => setName(event.target.value)} />
    </FormDialog>
  );
}

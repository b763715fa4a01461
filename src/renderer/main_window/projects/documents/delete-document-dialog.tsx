import type { DocumentView } from "../../../../../shared/projects/project-documents.ts";
import type { OfProject } from "../../../../../shared/projects/project-requests.ts";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { listWhatGoes } from "../../sources/list-what-goes.ts";
import { OldDatabaseNote, useDeletionPreview } from "../../sources/what-goes-along.tsx";
import { deleteDocument } from "./use-documents.ts";

interface DeleteDocumentDialogProps {
  readonly project: OfProject;
  /** Where the documents of the project lie. */
  readonly datastoreId: number;
  readonly document: DocumentView;
  readonly onClose: () => void;
}

export function DeleteDocumentDialog({ project, datastoreId, document, onClose }: DeleteDocumentDialogProps) {
  const deleted = { datastoreIds: [datastoreId], documentUid: document.id };
  const { data: preview, isPending } = useDeletionPreview(deleted);
  const going = preview && listWhatGoes(preview, "it");
  return (
    <ConfirmDialog
      title={`Delete “${document.name}”?`}
      consequence={
        <>
          <p>All that is written in it is deleted too{going && `, with ${going}`}. This can’t be undone.</p>
          <OldDatabaseNote preview={preview} it="it" onLeave={onClose} />
        </>
      }
      isReady={!isPending}
      confirmLabel="Delete document"
      failure="The document could not be deleted."
      onConfirm={() => deleteDocument(project, document)}
      onClose={onClose}
    />
  );
}

/*
 * Lists what a conversation carries to another model beyond its messages: files, entries, project
 * documents and a collection. Files and entries come in with the preview, while the rest is looked
 * up from the thread. Each paragraph drops out when it has nothing to name. The documents have a
 * component of their own, so that they are queried just where there is a project and the reader
 * isn't an outside model.
 */
import type { AgentThreadSummary, ForkPreview } from "../../../../../shared/agent/agent-threads.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { listNames } from "../../formats/list-names.ts";
import { isOutsideModel } from "../../models/model-id.ts";
import { useDocuments } from "../../projects/documents/use-documents.ts";
import { useVault } from "../../queries/vault-context.ts";
import { useCollectionOf } from "../use-collection-of.ts";

interface GoesAlongProps {
  readonly thread: AgentThreadSummary;
  readonly to: AvailableCatalogModel;
  readonly preview: Pick<ForkPreview, "files" | "entries">;
}

/** What another model can read of a conversation besides its messages. */
export function GoesAlong({ thread, to, preview: { files, entries } }: GoesAlongProps) {
  const collection = useCollectionOf(thread);
  // The lock may be missing, and its project may be null. Both leave `projectId` falsy, and no
  // documents are looked up.
  const { projectId } = (thread.metadata.scopeLock ?? {}) as { readonly projectId?: string | null };
  return (
    <div className="wrap-anywhere *:mt-2">
      {files.length > 0 && (
        <p>
          The attached files go along, and {to.displayName} can read them: {listNames(files, files.length)}.
        </p>
      )}
      {entries.length > 0 && (
        <p>
          The attached entries go along, and {to.displayName} can read them:{" "}
          {listNames(entries, entries.length)}.
        </p>
      )}
      {/* Assistants of other makers look for themselves. */}
      {projectId && !isOutsideModel(to) && (
        <IncludedDocuments thread={thread} projectId={Number(projectId)} reader={to.displayName} />
      )}
      {collection && (
        <p>
          The collection “{collection.name}” goes along, and {to.displayName} reads what is in it.
        </p>
      )}
    </div>
  );
}

interface IncludedDocumentsProps {
  readonly thread: AgentThreadSummary;
  readonly projectId: number;
  readonly reader: string;
}

function IncludedDocuments({ thread, projectId, reader }: IncludedDocumentsProps) {
  const { id: vaultId } = useVault();
  // Until the documents have loaded, the list is empty and the paragraph stays away.
  const { data: documents = [] } = useDocuments({ vaultId, projectId });
  const { includedDocumentViewIds: ids } = thread.metadata;
  // The metadata doesn't promise an array, hence the check. An id without a document in the
  // project is passed over, so with ids 3 and 9 and documents 3 and 4, just the name of 3 is
  // shown.
  const names = documents.filter(({ id }) => Array.isArray(ids) && ids.includes(id)).map(({ name }) => name);
  if (names.length === 0) return null;
  return (
    <p>
      {reader} reads these documents with every question, too: {listNames(names, names.length)}.
    </p>
  );
}

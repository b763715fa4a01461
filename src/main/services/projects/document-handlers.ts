import { ProjectEntity } from "../../../../shared/channels/projects.ts";
import type {
  CreateDocumentBlockRequest,
  CreateDocumentViewRequest,
  FindInDocumentsRequest,
  ListLatestDocumentsRequest,
  OfDocument,
  OfDocumentBlock,
  OfDocumentView,
  RenameDocumentViewRequest,
  ReplaceDocumentContentRequest,
  UpdateDocumentBlockRequest,
} from "../../../../shared/projects/project-documents.ts";
import type { Outcome } from "../../../../shared/projects/project-record.ts";
import type { OfProject } from "../../../../shared/projects/project-requests.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { AnnounceChange } from "./create-change-announcer.ts";
import type { DocumentWriter, ProjectDocuments } from "./documents/project-documents.ts";

interface DocumentHandlerParts {
  readonly documents: ProjectDocuments;
  readonly logger: NamedLogger;
  readonly announceChange: AnnounceChange;
}

const LARGE_DOCUMENT_CHARACTERS = 1_048_576;

/** Does what is asked of the documents of projects, and has the window read again what has changed. */
export class DocumentHandlers {
  readonly #parts: DocumentHandlerParts;

  constructor(parts: DocumentHandlerParts) {
    this.#parts = parts;
  }

  handleGetDocumentRoot({ vaultId, projectId, viewId }: OfDocument) {
    return this.#parts.documents.getDocumentRoot(vaultId, projectId, viewId);
  }

  handleListDocumentBlocks({ vaultId, projectId, viewId }: OfDocument) {
    return this.#parts.documents.listDocumentBlocks(vaultId, projectId, viewId);
  }

  handleCreateDocumentBlock(
    { vaultId, projectId, ...input }: CreateDocumentBlockRequest,
    writer?: DocumentWriter,
  ) {
    const created = this.#parts.documents.createDocumentBlock(vaultId, projectId, input, writer);
    return this.#announce(created, "insert", { vaultId, projectId });
  }

  handleUpdateDocumentBlock(request: UpdateDocumentBlockRequest, writer?: DocumentWriter) {
    const { vaultId, projectId, sourceUid, content } = request;
    const { documents } = this.#parts;
    const updated = documents.updateDocumentBlock(vaultId, projectId, sourceUid, content, writer);
    return this.#announce(updated, "update", { vaultId, projectId });
  }

  handleDeleteDocumentBlock({ vaultId, projectId, sourceUid }: OfDocumentBlock, writer?: DocumentWriter) {
    const deleted = this.#parts.documents.deleteDocumentBlock(vaultId, projectId, sourceUid, writer);
    return this.#announce(deleted, "delete", { vaultId, projectId });
  }

  handleReplaceDocumentContent(request: ReplaceDocumentContentRequest, writer?: DocumentWriter) {
    const { vaultId, projectId, rows, viewId, basis } = request;
    const { documents, logger } = this.#parts;
    const approxBytes = JSON.stringify(rows).length;
    if (approxBytes > LARGE_DOCUMENT_CHARACTERS) {
      const details = { projectId, approxBytes, rowCount: rows.length };
      logger.warn("[ProjectSubsystem] replaceDocumentContent payload exceeds 1MB", details);
    }
    const replaced = documents.replaceDocumentContent(vaultId, projectId, rows, viewId, { basis, writer });
    return this.#announce(replaced, "update", { vaultId, projectId });
  }

  handleListDocumentViews({ vaultId, projectId }: OfProject) {
    return this.#parts.documents.listDocumentViews(vaultId, projectId);
  }

  handleCreateDocumentView({ vaultId, projectId, name, viewId }: CreateDocumentViewRequest) {
    const created = this.#parts.documents.createDocumentView(vaultId, projectId, name, { viewId });
    return this.#announce(created, "insert", { vaultId, projectId });
  }

  handleRenameDocumentView({ vaultId, projectId, viewId, name }: RenameDocumentViewRequest) {
    const renamed = this.#parts.documents.renameDocumentView(vaultId, projectId, viewId, name);
    return this.#announce(renamed, "update", { vaultId, projectId });
  }

  handleDeleteDocumentView({ vaultId, projectId, viewId }: OfDocumentView) {
    const deleted = this.#parts.documents.deleteDocumentView(vaultId, projectId, viewId);
    return this.#announce(deleted, "delete", { vaultId, projectId });
  }

  handleFindInDocuments({ vaultId, query, limit }: FindInDocumentsRequest) {
    return this.#parts.documents.findInDocuments(vaultId, query, limit);
  }

  handleListLatestDocuments({ vaultId, limit }: ListLatestDocumentsRequest) {
    return this.#parts.documents.listLatestDocuments(vaultId, limit);
  }

  async #announce<Result>(
    change: Promise<Outcome<Result>>,
    operation: Parameters<AnnounceChange>[1],
    project: OfProject,
  ): Promise<Outcome<Result>> {
    const outcome = await change;
    if (outcome.success) this.#parts.announceChange(project, operation, ProjectEntity.BLOCKS);
    return outcome;
  }
}
